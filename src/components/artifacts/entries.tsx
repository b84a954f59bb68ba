/** Where artifacts stand in a chat. What draws them is loaded with the first one. */
import { AppWindow } from 'lucide-react'
import { useContext, useState } from 'react'
import type { ArtifactPart, ArtifactWithContent } from '../../../common/artifacts.ts'
import { errorText } from '../../../common/errors.ts'
import { recordOf } from '../../../common/records.ts'
import { textOf } from '../../../common/text.ts'
import { post } from '../../api/client.ts'
import { later } from '../../slots/later.ts'
import type { PartProps, StepProps } from '../../slots/parts.ts'
import { useAppStore } from '../../store/store.ts'
import { blockId } from '../reply/block-id.ts'
import { CodeBlock, type CodeBlockProps } from '../reply/CodeBlock.tsx'
import { ReplyContext, useBlockState } from '../reply/reply-context.ts'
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
  const [made, remember] = useBlockState(blockId('artifact', code.source), readMade)
  const [artifact, setArtifact] = useState<ArtifactWithContent>()
  /** The code that the artifact was made of: the model may have written on since. */
  const [madeOf, setMadeOf] = useState(made.artifactId && code.source)
  const [isCreating, setCreating] = useState(false)
  const [error, setError] = useState('')

  async function create(): Promise<void> {
    // A compared answer or an agent's transcript names no chat, and may be a private one's all the same.
    const chatId = reply.chatId ?? useAppStore.getState().chatId
    const body = { name: 'HTML artifact', kind: 'html', content: code.source, chatId }
    setError('')
    setCreating(true)
    try {
      const artifact: ArtifactWithContent = await post('/api/artifacts', body)
      setArtifact(artifact)
      setMadeOf(code.source)
      remember({ kind: 'artifact', artifactId: artifact.id })
    } catch (failure) {
      setError(errorText(failure))
    }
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
  const isMade = artifact || made.artifactId
  const outcome = (error || isMade) && (
    <div className="grid grid-cols-1 gap-2 px-2 pb-2 text-label">
      <ErrorLine text={error} />
      {isMade && <ArtifactView artifactId={made.artifactId} artifact={artifact} />}
    </div>
  )
  return <CodeBlock {...code} actions={madeOf !== code.source && button} below={outcome} />
}

function readMade(saved: unknown): { kind: 'artifact'; artifactId?: string } {
  return { kind: 'artifact', artifactId: textOf(recordOf(saved).artifactId) || undefined }
}
