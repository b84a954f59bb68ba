import { Command, Download, FolderSearch, Search } from 'lucide-react'
import { useAppStore } from '../../../store/store.ts'
import { exportChat } from '../../widgets/export-chat.ts'
import { Kbd } from '../../widgets/marks.tsx'
import { BarButton, DialogButton } from './BarButton.tsx'

export function PaletteButton() {
  const isOpen = useAppStore((state) => state.paletteOpen)
  const { togglePalette } = useAppStore.getState()
  return (
    <BarButton
      icon={Command}
      word="Command"
      label="Open command palette (Ctrl K)"
      title="Command palette (Ctrl/Cmd+K)"
      active={isOpen}
      onClick={togglePalette}
    >
      <span className="frame-word">
        <Kbd>Ctrl K</Kbd>
      </span>
    </BarButton>
  )
}

/** What finds things and takes them along. */
export function Tools() {
  const hasChat = useAppStore((state) => !!state.chat)
  return (
    <div className="frame-group">
      {hasChat && (
        <BarButton
          icon={Download}
          word="Export"
          label="Export chat"
          onClick={() => exportChat(useAppStore.getState().chat!)}
        />
      )}
      <DialogButton
        dialog="search"
        opens={{ searchOpen: true }}
        icon={Search}
        word="Search"
        label="Search everything"
      />
      <DialogButton
        dialog="findFiles"
        opens={{ findFiles: true }}
        icon={FolderSearch}
        word="Find Files"
        label="Find Files"
        title="Find Files (Ctrl+Shift+F)"
      />
    </div>
  )
}
