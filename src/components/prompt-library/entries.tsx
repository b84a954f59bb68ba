/** The ways into the prompt library; small, since they are always there. */

import { NotebookPen, NotebookText } from 'lucide-react'
import { oneLine } from '../../../common/text.ts'
import type { QuestionProps } from '../../slots/messages.ts'
import { useAppStore } from '../../store/store.ts'
import { ToolButton } from '../composer/controls/ToolButton.tsx'
import { IconButton } from '../widgets/buttons.tsx'
import { toastFailure } from '../widgets/toast-failure.ts'

const TITLE_FROM_TEXT = 60

const open = () => useAppStore.getState().setPromptLibraryOpen(true)

export const PromptLibraryLink = () => (
  <button type="button" className="row" aria-label="Open prompt library" onClick={open}>
    <NotebookText />
    <span>Prompt Library</span>
  </button>
)

export const PromptLibraryButton = () => (
  <ToolButton icon={NotebookText} label="Prompt Library" title="Prompt Library" onClick={open} />
)

export function SaveAsTemplate({ message: { text } }: QuestionProps) {
  async function save(): Promise<void> {
    const { saveTemplate, toast } = useAppStore.getState()
    const title = oneLine(text).slice(0, TITLE_FROM_TEXT) || 'Saved prompt'
    if (await toastFailure(saveTemplate({ title, body: text, scope: 'private' })))
      toast('Saved as template', 'ok')
  }
  return <IconButton icon={NotebookPen} label="Save as template" onClick={save} />
}
