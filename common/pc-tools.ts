/** The tools that act on a PC. In an organisation they run on the member's own linked PC. */
export const PC_TOOL_NAMES: readonly string[] = [
  'run_powershell',
  'read_file',
  'write_file',
  'edit_file',
  'list_directory',
  'search_files',
  'open_target',
  'clipboard_read',
  'clipboard_write',
  'screenshot_screen',
  'system_info',
  'pc_input',
]
