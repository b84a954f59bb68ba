import { type RefObject, useContext, useState } from 'react'
import { useDrawn } from './drawn.ts'
import { ReplyContext, StreamingContext } from './reply-context.ts'

/**
 * Tables and lists are plain first and become interactive after the reply has ended, a few per frame. One that
 * the person has changed is so at once, or it would show its old state first.
 */
export function useInteractive<Place extends Element>(
  blockId: string,
): [isInteractive: boolean, place: RefObject<Place | null>] {
  const isStreaming = useContext(StreamingContext)
  const { getInitial } = useContext(ReplyContext)
  const [isChanged] = useState(() => !isStreaming && !!getInitial(blockId))
  return useDrawn<Place>(isChanged, isStreaming)
}
