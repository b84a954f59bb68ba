import { X } from 'lucide-react'
import { type SyntheticEvent, useRef, useState } from 'react'
import { errorText } from '../../../common/errors.ts'
import { nearestAspect } from '../../../common/media/formats.ts'
import type { Edited, EditOutcome } from '../../../common/media/messages.ts'
import { post, uploadToServer } from '../../api/client.ts'
import { fileUrl } from '../../api/launch.ts'
import { useShownChat } from '../../store/pane-hooks.ts'
import { useAppStore } from '../../store/store.ts'
import { ActionButton, IconButton } from '../widgets/buttons.tsx'
import { ErrorLine } from '../widgets/ErrorLine.tsx'
import { Field, optionsOf, Select, textInput } from '../widgets/fields.tsx'
import { useKeptState } from '../widgets/kept-state.ts'
import { Spinner } from '../widgets/marks.tsx'
import { BrushLayer } from './BrushLayer.tsx'
import { maskOf, type Stroke } from './mask.ts'
import { mediaAspects } from './options.ts'
import { VariationCompare } from './VariationCompare.tsx'
import './media.css'

const VARIATIONS = 4
const STRENGTHS = optionsOf({ subtle: 'Subtle', strong: 'Strong' })
const { vertical, ...others } = mediaAspects
const SHAPES = optionsOf({ ...others, vertical })

/** A `ref` that brings its element to the middle: at the lower edge the message box may cover it. */
const bringToMiddle = (element: HTMLElement | null) => element?.scrollIntoView({ block: 'center' })

interface ImageEditorProps {
  sourceFileId: string
  chatId?: string
  onClose(): void
}

/** The person says what should change in a picture, and may brush where; the media PC makes four variations. */
export function ImageEditor({ sourceFileId, chatId, onClose }: ImageEditorProps) {
  const isPrivate = useShownChat(chatId ?? null, (chat) => chat.private)
  const [source, setSource] = useState(sourceFileId)
  const [wish, setWish, forget] = useKeptState(`image ${sourceFileId} ${chatId}`, () => {
    const strength = useAppStore.getState().settings?.mediaEditDefaults?.strength ?? 'subtle'
    return { instruction: '', keep: '', strength }
  })
  const [size, setSize] = useState({ width: 1, height: 1 })
  const [chosenShape, setShape] = useState<string>()
  const aspect = chosenShape ?? nearestAspect(size.width, size.height)
  const [chain, setChain] = useState(['source'])
  const [{ isBusy, error, result }, setRun] = useState<{ isBusy?: true; error?: string; result?: Edited }>({})
  const [hasNoBrush, setNoBrush] = useState(false)
  const strokes = useRef<Stroke[]>([])
  const picture = useRef<HTMLImageElement>(null)
  const change = (patch: Partial<typeof wish>) => setWish({ ...wish, ...patch })

  async function order(): Promise<EditOutcome> {
    const mask = strokes.current.length ? await maskOf(strokes.current, picture.current!) : undefined
    const maskFileId = mask && (await uploadToServer(mask, undefined, { private: isPrivate, chatId })).id
    const words = { instruction: wish.instruction.trim(), keep: wish.keep.trim() }
    const body = {
      chatId,
      sourceFileId: source,
      maskFileId,
      variations: VARIATIONS,
      ...wish,
      ...words,
      aspect,
    }
    return post('/api/media/edit', body)
  }

  /** What was brushed belongs to the picture's shape. */
  function measure({ currentTarget }: SyntheticEvent<HTMLImageElement>) {
    // Only the picture gives the editor its height, and often it opens below the fold.
    currentTarget.closest('form')!.scrollIntoView({ block: 'nearest' })
    const { naturalWidth: width, naturalHeight: height } = currentTarget
    if (width * size.height !== height * size.width) strokes.current = []
    setSize({ width, height })
  }

  async function generate() {
    if (!wish.instruction.trim()) return setRun({ error: 'Type what should change first.', result })
    setRun({ isBusy: true })
    const outcome = await order().catch((error) => ({ ok: false as const, message: errorText(error) }))
    if (!outcome.ok) return setRun({ error: outcome.message || "The edited photo didn't work." })
    setRun({ result: outcome })
    forget()
    setChain((chain) => [...chain, 'edited'])
  }

  function editAgain(fileId: string) {
    setSource(fileId)
    setRun({})
    change({ instruction: '' })
    setChain([...chain, 'edit again'])
  }

  return (
    <form className="card stack media-editor" aria-label="Edit image" onSubmit={generate}>
      <div className="media-editor-top">
        <div className="media-easel">
          {/* biome-ignore lint/a11y/noRedundantAlt: nobody knows what it shows */}
          <img ref={picture} src={fileUrl(source)} alt="Image to edit" onLoad={measure} />
          <BrushLayer strokes={strokes} size={size} onUnavailable={() => setNoBrush(true)} />
        </div>
        <div className="media-editor-words">
          <header>
            <h3>Edit image</h3>
            <IconButton icon={X} label="Close editor" onClick={onClose} />
          </header>
          <VersionChain labels={chain} />
          <p className="note">
            Brush the area to change (desktop). If the brush is unavailable, the whole image is edited.
          </p>
          {hasNoBrush && (
            <p className="text-note text-warn">
              Brush select is unavailable here, so the whole image will be edited.
            </p>
          )}
        </div>
      </div>
      <Field label="Change">
        <input
          {...textInput(wish.instruction, (text) => change({ instruction: text }))}
          dir="auto"
          placeholder="change the background to a beach"
        />
      </Field>
      <Field label="Keep">
        <input
          {...textInput(wish.keep, (text) => change({ keep: text }))}
          dir="auto"
          placeholder="keep the person and the red dress identical"
        />
      </Field>
      <div className="media-pair">
        <Field label="Strength">
          <Select value={wish.strength} options={STRENGTHS} onChange={(strength) => change({ strength })} />
        </Field>
        <Field label="Shape">
          <Select value={aspect} options={SHAPES} onChange={setShape} />
        </Field>
      </div>
      <div className="actions">
        <ActionButton type="submit" variant="primary" disabled={isBusy}>
          {isBusy && <Spinner />}
          {isBusy ? 'Making 4 variations…' : 'Generate 4 variations'}
        </ActionButton>
        <span className="note" role="status">
          {result && '4 variations are in the chat below.'}
        </span>
      </div>
      {error && (
        <div className="actions" ref={bringToMiddle}>
          <ErrorLine text={error} />
          {error.includes('media PC') && (
            <ActionButton type="submit" size="sm">
              Retry
            </ActionButton>
          )}
        </div>
      )}
      {result && result.files.length > 1 && (
        <VariationCompare
          edit={{ variations: result.files, sourceFile: { id: source }, prompt: result.prompt }}
          onEditSource={editAgain}
        />
      )}
    </form>
  )
}

const VersionChain = ({ labels }: { labels: string[] }) => (
  <ol className="actions gap-1 text-muted" aria-label="Version chain">
    {labels.map((label, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: versions only ever join at the end
      <li key={index} className="actions gap-1">
        {index > 0 && <span className="flip">→</span>}
        <span className="badge">
          v{index + 1} {label}
        </span>
      </li>
    ))}
  </ol>
)
