// JavaScript for Automation: prints the controls of the window whose title holds BRENNIC_WINDOW, or else of the
// program in front, as JSON.

const MAX_DEPTH = 10
const MAX_CONTROLS = 350
/** Milliseconds. Every question takes its time, and a part of the list is better than none. */
const PATIENCE = 8000

// biome-ignore lint/correctness/noUnusedVariables: osascript calls it
function run() {
  const deadline = Date.now() + PATIENCE
  const found = []

  function note({ name, class: role, position, size, enabled, focused }) {
    if (!position || !size || size[0] <= 1 || size[1] <= 1) return
    const bounds = { x: position[0], y: position[1], width: size[0], height: size[1] }
    found.push({ name: name || '', role: role || 'control', bounds, enabled, focused })
  }

  function walk(parent, depth) {
    // One question for all children.
    orNone(() => parent.uiElements.properties()).forEach((properties, index) => {
      if (found.length >= MAX_CONTROLS || Date.now() > deadline) return
      note(properties || {})
      if (depth < MAX_DEPTH) walk(parent.uiElements[index], depth + 1)
    })
  }

  const part = ObjC.unwrap($.NSProcessInfo.processInfo.environment.objectForKey('BRENNIC_WINDOW'))
  const processes = Application('System Events').applicationProcesses
  const start = part ? findWindow(processes, part.toLowerCase()) : processes.whose({ frontmost: true })()[0]
  if (start) {
    // Without the permission this fails, and says so.
    start.uiElements.name()
    note(start.properties())
    walk(start, 1)
  }
  return JSON.stringify(found)
}

function findWindow(processes, part) {
  for (const program of processes.whose({ visible: true })()) {
    const index = program.windows.name().findIndex((title) => (title || '').toLowerCase().includes(part))
    if (index >= 0) return program.windows[index]
  }
}

function orNone(ask) {
  try {
    return ask()
  } catch {
    return []
  }
}
