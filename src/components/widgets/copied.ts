import { useEffect, useState } from 'react'
import { copyText } from './copy.ts'

const SHOWN = 1500

/** For a button that copies and then reads "Copied" for a moment. A clipboard that refuses changes nothing. */
export function useCopy(): [copied: boolean, copy: (text: string) => Promise<void>] {
  const [copies, setCopies] = useState(0)
  useEffect(() => {
    if (!copies) return
    const timer = setTimeout(() => setCopies(0), SHOWN)
    return () => clearTimeout(timer)
  }, [copies])
  const copy = async (text: string) => {
    if (await copyText(text)) setCopies((count) => count + 1)
  }
  return [copies > 0, copy]
}
