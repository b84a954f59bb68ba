/**
 * Lets what a page has done be taken back: on the screen, in its storage, and in the variables of its scripts. `note()`
 * gives what brings back the present state, and `page` is to be shown in place of the given one. It travels as text, so it
 * refers to nothing outside itself.
 */
export function followChanges(page) {
  /** Lists and records. To note more of them at each step would make the page slow. */
  const MANY = 5000
  /** Whatever changes is written somewhere. Attributes look the same, and do no harm. */
  const WRITTEN = /(?<![.\p{L}\p{N}_$])[\p{L}_$][\p{L}\p{N}_$]*(?=\s*(?:[-+*/%&|^?]{0,3}=(?![=>])|\+\+|--))/gu

  const changes = []
  const observer = new MutationObserver((records) => changes.push(...records))
  const options = { subtree: true, childList: true, attributeOldValue: true, characterDataOldValue: true }
  observer.observe(document, options)
  const undo = {
    attributes({ target, attributeName, oldValue }) {
      if (oldValue === null) target.removeAttribute(attributeName)
      else target.setAttribute(attributeName, oldValue)
    },
    characterData({ target, oldValue }) {
      target.data = oldValue
    },
    childList({ target, addedNodes, removedNodes, nextSibling }) {
      for (const node of addedNodes) node.remove()
      for (const node of removedNodes) target.insertBefore(node, nextSibling)
    },
  }

  /** Whether the browser can read it as a script. Then it has run. */
  const run = (code) => {
    const script = document.createElement('script')
    let isSound = true
    const fail = (event) => {
      isSound = false
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    addEventListener('error', fail, true)
    script.textContent = code
    ;(document.documentElement ?? document).append(script)
    script.remove()
    removeEventListener('error', fail, true)
    return isSound
  }
  const names = Array.from(new Set(page.match(WRITTEN))).filter((name) => run(`() => (${name} = 0)`))
  const access = `[${names.map((name) => `[() => ${name}, (value) => (${name} = value)]`)}]`
  /** How to read and to set the variables that are seen from some place. Only scripts see those of scripts. */
  const variables = (document.scriptVariables = [])
  run(`document.scriptVariables.push(${access})`)
  /** Many a script stands in a function as a whole, and only from inside that all is seen. */
  const opened = page.replace(
    /(<script(?![^>]*\btype\b)[^>]*>)([\s\S]*?)(?=<\/script>)/gi,
    (all, tag, code) => {
      const end = code.lastIndexOf('}')
      if (/[^\s();]/.test(code.slice(end + 1))) return all
      const place = `document.scriptVariables[${variables.push([]) - 1}]`
      const more = `${code.slice(0, end)}\n;${place} = ${access}${code.slice(end)}`
      return run(`() => {${more}\n}`) ? tag + more : all
    },
  )
  const read = (get) => {
    try {
      return get()
    } catch {}
  }

  const isRecord = (value) => Object.prototype.toString.call(value) === '[object Object]'
  const isCollection = (value) => value instanceof Map || value instanceof Set
  /** A copy of each list and record that these lead to. */
  const copiesFrom = (values) => {
    const found = new Set(values)
    const copies = new Map()
    for (const value of found) {
      if (!isRecord(value) && !isCollection(value) && !Array.isArray(value)) continue
      const copy = isRecord(value) ? { ...value } : [...value]
      copies.set(value, copy)
      for (const inner of Object.values(copy)) if (inner instanceof Object) found.add(inner)
      if (copies.size > MANY) return
    }
    return copies
  }
  const restore = (value, copy) => {
    if (isCollection(value)) {
      value.clear()
      for (const entry of copy) value instanceof Map ? value.set(...entry) : value.add(entry)
      return
    }
    for (const key of Object.keys(value)) if (!Object.hasOwn(copy, key)) delete value[key]
    Object.assign(value, copy)
    if (Array.isArray(value)) value.length = copy.length
  }

  const note = (isNewWork) => {
    changes.push(...observer.takeRecords())
    if (isNewWork) changes.length = 0
    const start = changes.length
    const all = variables.flat()
    const values = all.map(([get]) => read(get))
    const copies = copiesFrom([...values, localStorage, sessionStorage])
    if (!copies) return
    return () => {
      changes.push(...observer.takeRecords())
      for (const change of changes.splice(start).reverse()) undo[change.type](change)
      observer.takeRecords()
      for (const [value, copy] of copies) restore(value, copy)
      for (const [at, [get, set]] of all.entries()) if (read(get) !== values[at]) set(values[at])
    }
  }
  return { page: opened, note }
}
