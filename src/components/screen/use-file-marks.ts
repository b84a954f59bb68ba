import { useEffect, useRef, useState } from 'react'
import { type Annotation, validateAnnotation } from '../../../common/annotations.ts'
import { errorText } from '../../../common/errors.ts'
import { api, post } from '../../api/client.ts'
import { useAppStore } from '../../store/store.ts'
import { markOf, type Stroke, strokeOf } from './strokes.ts'

/** The marks that lie with a file, page by page; a picture is one page. Each change is saved at once, after those before it. */
export function useFileMarks(fileId: string, onError: (text: string) => void) {
  /** The marks of every file that was shown. */
  const [loaded, setLoaded] = useState<Record<string, Annotation[] | undefined>>({})
  const saving = useRef(Promise.resolve())
  const url = `/api/files/${fileId}/annotations`

  const setMarks = (annotations: Annotation[]) =>
    setLoaded((others) => ({ ...others, [fileId]: annotations }))
  const load = () => api<{ annotations: Annotation[] }>(url).then(({ annotations }) => setMarks(annotations))
  const tell = (error: unknown) => onError(errorText(error))
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each file
  useEffect(() => void (fileId && load().catch(tell)), [fileId])

  function change(annotations: Annotation[]) {
    setMarks(annotations)
    const save = async () => {
      const { count } = await post<{ count: number }>(url, { annotations })
      // No event tells members of an organisation.
      useAppStore.getState().setMarkCount(fileId, count)
    }
    saving.current = saving.current.then(save).catch((error) => {
      tell(error)
      // What was refused does not stay on the page.
      return load().catch(() => {})
    })
  }

  const known = loaded[fileId] ?? []
  return {
    /** Until the saved marks are here, none can be added: it would replace them. */
    areLoaded: !!loaded[fileId],
    pages: [...new Set(known.map(({ page }) => page))].sort((a, b) => a - b),
    on: (page: number) => known.filter((mark) => mark.page === page).map(strokeOf),
    add: (page: number, stroke: Stroke) =>
      change([...known, validateAnnotation({ ...markOf(stroke), page })]),
    clear: (page: number) => change(known.filter((mark) => mark.page !== page)),
    saved: () => saving.current,
  }
}
