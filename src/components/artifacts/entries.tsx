/** Where artifacts stand in a chat. What draws them is loaded with the first one. */
import { AppWindow } from 'lucide-react'
import { useContext, useState } from 'react'
import type { ArtifactPart, ArtifactWithContent } from '../../../common/artifacts.ts'
import { errorText } from '../../../common/text.ts'
import { api } from '../../api/client.ts'
import { later } from '../../slots/later.ts'
import type { PartProps, StepProps } from '../../slots/parts.ts'
import { useAppStore } from '../../store/store.ts'
import { CodeBlock, type CodeBlockProps } from '../reply/CodeBlock.tsx'
import { ReplyContext } from '../reply/reply-context.ts'
import { ActionButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'

const ArtifactView = later(() => import('./ArtifactView.tsx'), 'ArtifactView')

export const ArtifactStep = ({ step: { meta } }: StepProps) =>
  meta?.artifactId && <ArtifactView artifactId={meta.artifactId} />

export const ArtifactPartView = ({ part }: PartProps<ArtifactPart>) => (
  <ArtifactView artifactId={part.artifactId ?? part.id} artifact={part.artifact ?? part} />
)

/** The code block of a page, which the person can bring to life. */
export function HtmlBlock(code: CodeBlockProps) {
  const reply = useContext(ReplyContext)
  const [artifact, setArtifact] = useState<ArtifactWithContent>()
  const [isCreating, setCreating] = useState(false)
  const [error, setError] = useState('')

  async function create(): Promise<void> {
    // A compared answer or an agent's transcript names no chat, and may be a private one's all the same.
    const chatId = reply.chatId ?? useAppStore.getState().chatId
    const body = { name: 'HTML artifact', kind: 'html', content: code.source, chatId }
    setError('')
    setCreating(true)
    await api('/api/artifacts', { method: 'POST', body }).then(setArtifact, (failure) =>
      setError(errorText(failure)),
    )
    setCreating(false)
  }

  const button = (
    <ActionButton
      size="sm"
      variant="ghost"
      icon={AppWindow}
      aria-label="Create live artifact from this HTML"
      disabled={isCreating || !code.source.trim()}
      onClick={create}
    >
      {isCreating ? 'Creating…' : 'Create artifact'}
    </ActionButton>
  )
  const outcome = (error || artifact) && (
    <div className="grid grid-cols-1 gap-2 px-2 pb-2 text-label">
      <ErrorLine text={error} />
      {artifact && <ArtifactView artifact={artifact} />}
    </div>
  )
  return <CodeBlock {...code} actions={button} below={outcome} />
}
