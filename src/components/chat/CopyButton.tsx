import { Check, Copy } from 'lucide-react'
import { IconButton } from '../widgets/buttons.tsx'
import { useCopy } from '../widgets/copied.ts'

export function CopyButton({ label, text }: { label: string; text: string }) {
  const [isCopied, copy] = useCopy()
  return <IconButton icon={isCopied ? Check : Copy} label={label} onClick={() => copy(text)} />
}
