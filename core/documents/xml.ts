import { SaxesParser } from 'saxes'

export type Attributes = Record<string, string>

/** Names are handed over without their prefix, which every writer chooses for itself. */
export function readXml(
  xml: Buffer | undefined,
  on: {
    open?(element: string, attributes: Attributes): void
    text?(text: string, element: string): void
    close?(element: string): void
  },
) {
  if (!xml) return
  const parser = new SaxesParser({ position: false })
  const open: string[] = []
  parser.on('opentag', ({ name, attributes }) => {
    open.push(name.slice(name.indexOf(':') + 1))
    on.open?.(open.at(-1)!, attributes as Attributes)
  })
  parser.on('text', (text) => open.length && on.text?.(text, open.at(-1)!))
  parser.on('cdata', (text) => on.text?.(text, open.at(-1)!))
  parser.on('closetag', () => on.close?.(open.pop()!))
  parser.write(xml.toString('utf8')).close()
}
