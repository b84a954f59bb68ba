import { memo, useEffect, useMemo, useRef, useState } from 'react'
import type { AssistantMessage } from '../../../common/chats/messages.ts'
import { ErrorBoundary } from '../widgets/ErrorBoundary.tsx'
import { blockSources } from './block-sources.ts'
import { blockCutter } from './blocks.ts'
import { useDrawn } from './drawn.ts'
import { MarkdownBody, type MarkdownBodyProps } from './MarkdownBody.tsx'
import { type Highlights, placeHighlights } from './marks.ts'
import { usePaced } from './pace.ts'
import { withReferences } from './references.ts'
import { type Reply, ReplyContext, SourcesContext, StreamingContext } from './reply-context.ts'
import { saveSoon, unsavedState } from './saving.ts'
import { estimatedHeight } from './size.ts'
import { citationsOf } from './sources.ts'
import { isTooHard } from './too-hard.ts'
import './reply.css'
import './tables.css'

/** Of a text that the person sees first, this many blocks from its end are drawn at once, and all that follow. */
const AT_ONCE = 12

interface MessageMarkdownProps {
  text: string
  /** The text is still arriving. */
  streaming?: boolean
  /** It stands in the newest message, where the person looks first: its end is drawn at once. */
  last?: boolean
  /** The message's sources as they stand; those with a number become chips. */
  citations?: AssistantMessage['sources']
  /** Opens source `n`; handlers may be new ones at every drawing. */
  onOpen?(n: number): void
  /** A second handler of the same click. */
  onCite?(n: number): void
  /** A chip was entered or focused (`on`), or left. */
  onHover?(n: number, on: boolean): void
  /** Where the text is stored. Without all three its tables and lists work, but nothing is saved. */
  chatId?: string
  msgId?: string
  partIndex?: number
  /** The text part's own. */
  structuredState?: Record<string, unknown>
  highlights?: Highlights
}

/**
 * The Markdown text of a reply, as the person reads it. Only `text` is always needed.
 *
 * It is drawn block by block: a finished block is parsed, coloured and typeset once, however much text follows.
 */
export const MessageMarkdown = memo(function MessageMarkdown(props: MessageMarkdownProps) {
  // Marks nested in marks a thousandfold are too much for every parser; the text is still there to be read.
  const plain = (
    <div className="reply">
      <div className="reply-undrawn">{props.text}</div>
    </div>
  )
  return (
    <ErrorBoundary fallback={plain}>
      <Blocks {...props} />
    </ErrorBoundary>
  )
})

function Blocks(props: MessageMarkdownProps) {
  const { streaming = false, citations, highlights } = props
  const reply = useReply(props)
  const sources = useMemo(
    () => new Map(citationsOf(citations).map((source) => [source.n, source])),
    [citations],
  )
  const text = usePaced(props.text, streaming)
  const [cut] = useState(blockCutter)
  const written = useMemo(() => cut(text), [cut, text])
  const blocks = useMemo(
    () => (streaming ? written : withReferences(written, (name) => sources.has(Number(name)))),
    [written, streaming, sources],
  )
  const marked = useMemo(
    () =>
      !streaming && highlights?.length
        ? placeHighlights(
            blocks,
            highlights.map(({ text }) => text),
          )
        : undefined,
    [blocks, highlights, streaming],
  )
  const [drawnFrom] = useState(() => {
    const isSeenFirst = props.last || streaming || blocks.length <= AT_ONCE
    return isSeenFirst ? blocks.length - AT_ONCE : blocks.length
  })

  return (
    <ReplyContext value={reply}>
      <SourcesContext value={sources}>
        <StreamingContext value={streaming}>
          <div className={streaming ? 'reply reply-caret' : 'reply'}>
            {blocks.map((block, index) => (
              <Block
                // biome-ignore lint/suspicious/noArrayIndexKey: a finished block never changes its place
                key={index}
                text={block}
                source={written[index]}
                isOpen={streaming && index === blocks.length - 1}
                now={index >= drawnFrom}
                highlights={marked?.get(index)}
              />
            ))}
          </div>
        </StreamingContext>
      </SourcesContext>
    </ReplyContext>
  )
}

interface BlockProps extends MarkdownBodyProps {
  now: boolean
  /** Its text as the model wrote it. */
  source: string
}

const Block = memo(function Block({ now, source, ...body }: BlockProps) {
  const [isDue, place] = useDrawn<HTMLDivElement>(now)
  useEffect(() => void blockSources.set(place.current!, source), [place, source])
  const isDrawn = useMemo(() => isDue && !isTooHard(body.text), [isDue, body.text])
  const [height] = useState(() => estimatedHeight(body.text))
  return (
    <div
      ref={place}
      className={isDrawn ? 'reply-block' : 'reply-block reply-undrawn'}
      dir="auto"
      style={{ containIntrinsicHeight: `auto ${height}px` }}
    >
      {isDrawn ? <MarkdownBody {...body} /> : isDue ? <p>{body.text.trimEnd()}</p> : body.text}
    </div>
  )
})

/** One record for as long as the reply stands, which always reaches the newest handlers. */
function useReply(props: MessageMarkdownProps): Reply {
  const newest = useRef(props)
  useEffect(() => {
    newest.current = props
  })
  const { chatId } = props
  return useMemo(
    () => ({
      open(n) {
        newest.current.onOpen?.(n)
        newest.current.onCite?.(n)
      },
      hover: (n, on) => newest.current.onHover?.(n, on),
      getInitial: (blockId) =>
        unsavedState(newest.current, blockId) ?? newest.current.structuredState?.[blockId],
      persist: (blockId, state) => saveSoon(newest.current, blockId, state),
      chatId,
    }),
    [chatId],
  )
}
