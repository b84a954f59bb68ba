import { type Ref, useRef } from 'react'

interface EditorProps {
  ref: Ref<HTMLTextAreaElement>
  text: string
  readOnly: boolean
  onChange(text: string): void
}

export function Editor({ ref, text, readOnly, onChange }: EditorProps) {
  const numbers = useRef<HTMLDivElement>(null)
  return (
    <div className="artifacts-editor" dir="ltr">
      <div ref={numbers} aria-hidden="true">
        {text
          .split('\n')
          .map((_, at) => at + 1)
          .join('\n')}
      </div>
      <textarea
        ref={ref}
        aria-label="Artifact code"
        spellCheck={false}
        autoCapitalize="off"
        wrap="off"
        value={text}
        readOnly={readOnly}
        onChange={({ target }) => onChange(target.value)}
        onScroll={({ currentTarget }) => numbers.current?.scrollTo({ top: currentTarget.scrollTop })}
      />
    </div>
  )
}
