import { useState } from 'react'
import type { ArtifactWithContent } from '../../../common/artifacts.ts'
import { errorText } from '../../../common/errors.ts'
import { post } from '../../api/client.ts'
import { useConsole } from './use-console.ts'

export type ShownArtifact = Pick<
  ArtifactWithContent,
  'id' | 'name' | 'kind' | 'currentVersion' | 'versions' | 'content'
>
export type Workbench = ReturnType<typeof useWorkbench>

export const VIEWS = ['Preview', 'Code', 'Console'] as const

const textOf = ({ versions, currentVersion, content }: ShownArtifact, viewed: number) =>
  versions.find(({ n }) => n === viewed)?.content ?? (viewed === currentVersion ? content : '')

/** What was typed and not saved yet, by artifact and version: it outlasts a look at another version or chat. */
const unsaved = new Map<string, string>()

/** What the person does with one artifact: looks at its versions, edits one, and runs it. */
export function useWorkbench(given: ShownArtifact) {
  const [artifact, setArtifact] = useState(given)
  const [viewed, setViewed] = useState(given.currentVersion)
  const edit = `${artifact.id} ${viewed}`
  const [text, showText] = useState(unsaved.get(edit) ?? given.content)
  const [view, setView] = useState<(typeof VIEWS)[number]>('Preview')
  /** Counts the runs, since each has a frame of its own. */
  const [runs, setRuns] = useState(0)
  const [isSaving, setSaving] = useState(false)
  const [error, setError] = useState('')
  const output = useConsole()

  const savedText = textOf(artifact, viewed)
  const isEdited = text !== savedText
  const isCurrent = viewed === artifact.currentVersion

  function setText(next: string): void {
    showText(next)
    if (next === savedText) unsaved.delete(edit)
    else unsaved.set(edit, next)
  }

  function reload(): void {
    output.clear()
    setRuns((runs) => runs + 1)
  }

  function show(n: number, of = artifact): void {
    setArtifact(of)
    setViewed(n)
    showText(unsaved.get(`${of.id} ${n}`) ?? textOf(of, n))
    reload()
  }

  async function save(): Promise<void> {
    setSaving(true)
    try {
      const saved = await post(`/api/artifacts/${artifact.id}/version`, { content: text })
      unsaved.delete(edit)
      show(saved.currentVersion, saved)
      setView('Preview')
    } catch (failure) {
      setError(errorText(failure))
    }
    setSaving(false)
  }

  /** An edit of an older version is only tried. */
  function run(): void {
    setError('')
    if (isEdited && isCurrent) return void save()
    reload()
    setView('Preview')
  }

  const state = {
    artifact,
    viewed,
    text,
    savedText,
    isEdited,
    isCurrent,
    view,
    runs,
    isSaving,
    error,
    output,
  }
  return { ...state, setText, setView, show, run, reload }
}
