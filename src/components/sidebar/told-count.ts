import { useEffect } from 'react'
import { countNoun } from '../../../common/text.ts'
import { announceText } from '../../store/announcer.ts'

/** Says how many chats a search has found, which waits until the typing pauses. Without a number it still searches. */
export function useToldCount(text: string, count: number | undefined): void {
  useEffect(() => {
    if (text && count !== undefined)
      announceText(count ? `${countNoun(count, 'chat')} found` : 'No chats match', 'chat search')
  }, [text, count])
}
