import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { FileMeta } from '../../../common/files.ts'
import { errorText } from '../../../common/text.ts'
import { uploadToServer } from '../../api/client.ts'
import type { PendingFile } from '../../store/composer.ts'
import { NO_CHAT } from '../../store/drafts.ts'
import { useAppStore } from '../../store/store.ts'

/** A file in the composer. It has an `id` once it is stored, or an `error` when that failed. */
interface ComposerAttachment extends Partial<Omit<FileMeta, 'kind'>> {
  tmpId: string
  name: string
  size: number
  kind: string
  /** Which part has been uploaded, from 0 to 1. */
  progress: number
  error?: string
}

export interface Attachments {
  attachments: ComposerAttachment[]
  uploadFiles(files: Iterable<File>): Promise<void>
  addFiles(files: FileMeta[]): void
  removeAttachment(tmpId: string): void
}

export const isUploaded = (file: ComposerAttachment): file is ComposerAttachment & FileMeta => !!file.id
export const isSettled = (file: ComposerAttachment) => !!file.id || !!file.error

const newId = () => Math.random().toString(36).slice(2)

const stored = (file: Omit<ComposerAttachment, 'tmpId' | 'progress'>): ComposerAttachment => ({
  ...file,
  tmpId: newId(),
  progress: 1,
})

export function useAttachments(chatId: string | null, isFocused: boolean) {
  const [attachments, setAttachments] = useState<ComposerAttachment[]>([])
  const add = (files: ComposerAttachment[]) => setAttachments((known) => [...known, ...files])
  const isGone = useKept(chatId, attachments)

  async function uploadFiles(files: Iterable<File>): Promise<void> {
    const isPrivate = chatId ? useAppStore.getState().paneChats[chatId]?.private : false
    const waiting = [...files].map((file) => ({ file, tmpId: newId() }))
    for (const { file, tmpId } of waiting) {
      const change = (patch: Partial<ComposerAttachment>) =>
        setAttachments((known) => known.map((one) => (one.tmpId === tmpId ? { ...one, ...patch } : one)))
      const kind = file.type.split('/')[0] || 'file'
      add([{ tmpId, name: file.name, size: file.size, kind, progress: 0 }])
      try {
        const record = await uploadToServer(file, (progress) => change({ progress }), { private: isPrivate })
        if (isGone.current) useAppStore.getState().holdAttachments(chatId ?? NO_CHAT, [record])
        else change({ ...record, progress: 1 })
      } catch (error) {
        change({ error: errorText(error), progress: 1 })
      }
    }
  }

  useHandedOver(chatId, isFocused, add)

  return {
    attachments,
    uploadFiles,
    addFiles: (files: FileMeta[]) => add(files.map(stored)),
    removeAttachment: (tmpId: string) =>
      setAttachments((known) => known.filter((one) => one.tmpId !== tmpId)),
    clearAttachments: () => setAttachments([]),
  }
}

/** Whoever looks at another chat meanwhile finds the files here when they come back. */
function useKept(chatId: string | null, attachments: ComposerAttachment[]) {
  const isGone = useRef(false)
  const keep = useEffectEvent(() => {
    const files = attachments.filter(isUploaded)
    if (files.length) useAppStore.getState().holdAttachments(chatId ?? NO_CHAT, files)
  })
  useEffect(() => {
    isGone.current = false
    return () => {
      isGone.current = true
      keep()
    }
  }, [])
  return isGone
}

/** Takes the files that other places in the window have put aside for this composer. */
function useHandedOver(
  chatId: string | null,
  isFocused: boolean,
  add: (files: ComposerAttachment[]) => void,
): void {
  const key = chatId ?? NO_CHAT
  const own = useAppStore((state) => state.pendingAttachments.byChat[key])
  const shared = useAppStore((state) => state.pendingAttachments.shared)
  const staged = useAppStore((state) => state.stagedAttachments)

  // biome-ignore lint/correctness/useExhaustiveDependencies: new files are the only reason to look
  useEffect(() => {
    const { consumePendingAttachments, setPendingAttachments, consumeStaged } = useAppStore.getState()
    if (own?.length) {
      add(own.map(stored))
      consumePendingAttachments(key)
    }
    if (!isFocused) return
    if (staged.length) {
      add(staged.map(stored))
      consumeStaged()
    }
    if (shared.length) {
      add(shared.map(fromGallery))
      setPendingAttachments([])
    }
  }, [own, shared, staged, isFocused, key])
}

const fromGallery = ({ fileId, name, size, mime, kind }: PendingFile) =>
  stored({ id: fileId, name, size: size ?? 0, mime, kind: kind === 'photo' ? 'image' : kind })
