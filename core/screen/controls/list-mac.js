// JavaScript for Automation: prints the controls of the window called BRENNIC_WINDOW, else of the first whose title
// holds that, or without it of the program in front, as JSON.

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
  let holding
  let failure
  for (const program of processes.whose({ visible: true })()) {
    try {
      const titles = program.windows.name().map((title) => (title || '').toLowerCase())
      if (titles.includes(part)) return program.windows[titles.indexOf(part)]
      const index = titles.findIndex((title) => title.includes(part))
      if (!holding && index >= 0) holding = program.windows[index]
    } catch (error) {
      failure = error
    }
  }
  if (!holding && failure) throw failure
  return holding
}

function orNone(ask) {
  try {
    return ask()
  } catch {
    return []
  }
}
