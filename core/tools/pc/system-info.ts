import type { Tool } from '../../../common/tools.ts'
import { systemReport } from '../../pc/system-report.ts'

export const systemInfoTool: Tool = {
  name: 'system_info',
  risk: 'read',
  description:
    'Show this PC: OS, CPU, RAM, GPU (VRAM use), disks, uptime and whether the local AI servers are running.',
  label: () => 'System info',
  run: (_, { app }) => systemReport(app),
}
