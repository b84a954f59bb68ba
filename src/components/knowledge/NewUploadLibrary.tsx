import { X } from 'lucide-react'
import { post, uploadToServer } from '../../api/client.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { FileButton } from '../widgets/FileButton.tsx'
import { Field, textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'
import { Spinner } from '../widgets/marks.tsx'
import { useWork } from '../widgets/work.ts'

/** A member of an organisation has no folder on the host: their library is made of files that they upload. */
export function NewUploadLibrary() {
  const [name, setName] = useKeptState('library-name', '')
  const [files, setFiles] = useKeptState<File[]>('library-files', [])
  const { busy, run } = useWork()

  async function add(): Promise<void> {
    if (!name.trim() || !files.length) throw new Error('Give the library a name and at least one file.')
    const paths: string[] = []
    for (const file of files) {
      const { id, chars } = await uploadToServer(file)
      if (!chars) throw new Error(`${file.name} has no text to search. Take it out and try again.`)
      paths.push(id)
    }
    await post('/api/libraries', { name: name.trim(), paths })
    setName('')
    setFiles([])
  }

  return (
    <form className="stack" onSubmit={() => run('add', add, 'Library added and indexing')}>
      <Field label="Library name">
        <input {...textInput(name, setName)} aria-label="Library name" placeholder="e.g. Bid folders" />
      </Field>
      {files.map((file) => (
        <div key={file.name} className="flex items-center justify-between gap-2">
          <span className="truncate" title={file.name}>
            {file.name}
          </span>
          <IconButton
            icon={X}
            size={14}
            label={`Take out ${file.name}`}
            disabled={!!busy}
            onClick={() => setFiles(files.filter((other) => other !== file))}
          />
        </div>
      ))}
      <div className="actions">
        <FileButton
          multiple
          disabled={!!busy}
          onFile={(file) => setFiles((files) => [...files.filter(({ name }) => name !== file.name), file])}
        >
          Choose files…
        </FileButton>
        <ActionButton type="submit" size="sm" variant="primary" aria-label="Add files" disabled={!!busy}>
          {busy && <Spinner />}
          Add files
        </ActionButton>
      </div>
    </form>
  )
}
