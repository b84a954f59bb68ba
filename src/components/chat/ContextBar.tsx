import { ContextUsageBar } from '../reply/ContextUsageBar.tsx'
import type { BarProps } from './registry/bars.ts'
import { useIsBusy } from './shown.ts'

export function ContextBar({ chatId }: BarProps) {
  return <ContextUsageBar chatId={chatId} busy={useIsBusy(chatId)} />
}
