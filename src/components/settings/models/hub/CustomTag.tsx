import { useState } from 'react'
import { ActionButton } from '../../../widgets/buttons.tsx'
import { inputClass } from '../../../widgets/fields.tsx'
import { useWork } from '../../../widgets/work.ts'
import type { HubActions } from './actions.ts'

export function CustomTag({ actions }: { actions: HubActions }) {
  const [tag, setTag] = useState('')
  const { run } = useWork()

  function submit(): void {
    void run('download', async () => (await actions.download(tag.trim())) && setTag(''))
  }

  return (
    <form className="actions" onSubmit={submit}>
      <input
        className={`${inputClass} w-auto flex-1 basis-48`}
        dir="ltr"
        spellCheck={false}
        autoComplete="off"
        aria-label="Custom model tag"
        placeholder="Custom tag, e.g. qwen3:8b"
        value={tag}
        onChange={({ target }) => setTag(target.value)}
      />
      <ActionButton type="submit" disabled={!tag.trim()}>
        Download custom
      </ActionButton>
    </form>
  )
}
