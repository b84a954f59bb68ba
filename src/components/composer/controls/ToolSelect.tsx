import type { ComponentProps } from 'react'
import { Select } from '../../widgets/fields.tsx'

/** A choice in the row under the message box. */
export const ToolSelect = (props: ComponentProps<typeof Select>) => <Select look="composer-tool" {...props} />
