import { ArtifactButton } from '../components/artifacts/ArtifactButton.tsx'
import { ArtifactPartView, ArtifactStep, HtmlBlock } from '../components/artifacts/entries.tsx'
import { controls } from '../slots/composer.ts'
import { fences } from '../slots/fences.ts'
import { afterParts, partViews } from '../slots/parts.ts'

controls.add(1100, ArtifactButton)

fences.html = fences.htm = { view: HtmlBlock, whileStreaming: true }
partViews.artifact = ArtifactPartView
afterParts.add(100, ArtifactStep)
