import { CodeBlock } from '../components/reply/CodeBlock.tsx'
import { fences } from '../slots/fences.ts'
import { later } from '../slots/later.ts'

fences.form = { view: later(() => import('../components/forms/FormBlock.tsx'), 'FormBlock', CodeBlock) }
