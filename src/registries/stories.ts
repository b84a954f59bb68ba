import { StoryButton } from '../components/stories/StoryButton.tsx'
import { composerPanels, controls } from '../slots/composer.ts'
import { later } from '../slots/later.ts'
import { partViews } from '../slots/parts.ts'
import { runStrips } from '../slots/runs.ts'

partViews.story = later(() => import('../components/stories/StoryPlayer.tsx'), 'StoryPlayer')

controls.add(1500, StoryButton)
composerPanels.belowBox.add(800, {
  view: later(() => import('../components/stories/StoryVideoPanel.tsx'), 'StoryVideoPanel'),
  isShown: ({ flags }) => flags.storyOpen,
  hostOnly: true,
})

runStrips.add(300, {
  view: later(() => import('../components/stories/StoryVideoStrip.tsx'), 'StoryVideoStrip'),
})
