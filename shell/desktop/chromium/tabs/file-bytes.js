/** How a file that the engine cannot open comes into an upload field. These run there, on the field. */

/** A field that is not part of the page, and to which it does not listen. */
export function spareField() {
  return Object.assign(document.createElement('input'), { type: 'file' })
}

/** The size of the file whose path this field was given. Fails where the engine may not read. */
export async function sizeOfFile() {
  const [file] = this.files
  await file.slice(0, 1).arrayBuffer()
  return file.size
}

export function takePiece(piece) {
  this.pieces ??= []
  this.pieces.push(Uint8Array.from(atob(piece), (sign) => sign.charCodeAt(0)))
}

export function takeFile(name, type) {
  const chosen = new DataTransfer()
  chosen.items.add(new File(this.pieces ?? [], name, { type }))
  this.pieces = undefined
  this.files = chosen.files
  for (const type of ['input', 'change'])
    this.dispatchEvent(new Event(type, { bubbles: true, composed: true }))
}
