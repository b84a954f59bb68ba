import { FilePlus, FileSpreadsheet, FileText, Presentation } from 'lucide-react'
import { withStarter } from '../../../../common/chats/modes.ts'
import { Popover } from '../../widgets/Popover.tsx'
import { useComposer } from '../state.ts'
import { ToolButton } from './ToolButton.tsx'

const fileStarters = [
  { label: 'Word document', icon: FileText, starter: 'Make a Word document: ' },
  { label: 'Excel spreadsheet', icon: FileSpreadsheet, starter: 'Make an Excel spreadsheet: ' },
  { label: 'Slides', icon: Presentation, starter: 'Make a Slides deck: ' },
]

export function MakeFile() {
  const { setText, box } = useComposer()
  const button = (
    <ToolButton
      icon={FilePlus}
      label="Make a file"
      title="Make a Word document, Excel spreadsheet or Slides deck"
    />
  )
  return (
    <Popover label="Kinds of files" button={button}>
      {(close) =>
        fileStarters.map(({ label, icon: Icon, starter }) => (
          <button
            key={label}
            type="button"
            className="row"
            aria-label={`Make a ${label}`}
            onClick={() => {
              setText((text) => withStarter(text, starter, fileStarters))
              close()
              box.current?.focus()
            }}
          >
            <Icon /> {label}
          </button>
        ))
      }
    </Popover>
  )
}
