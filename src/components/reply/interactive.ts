import { type RefObject, useContext, useState } from 'react'
import { useDrawn } from './drawn.ts'
import { ReplyContext, StreamingContext } from './reply-context.ts'

/**
 * Tables and lists are plain first and become interactive after the reply has ended, a few per frame. One that
 * the person has changed is so at once, or it would show its old state first; and so is one that `isLong`, of which
 * the plain form would draw far more.
 */
export function useInteractive<Place extends Element>(
  blockId: string,
  isLong = false,
): [isInteractive: boolean, place: RefObject<Place | null>] {
  const isStreaming = useContext(StreamingContext)
  const { getInitial } = useContext(ReplyContext)
  const [isAtOnce] = useState(() => !isStreaming && (isLong || !!getInitial(blockId)))
  return useDrawn<Place>(isAtOnce, isStreaming)
}
