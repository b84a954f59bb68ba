/** How a file that lies nowhere on this PC comes into an upload field. These run there, on the field. */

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
