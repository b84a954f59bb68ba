import { oneLine } from '../../common/text.ts'
import type { PageDocument } from './dom.ts'
import { linkedData, recordsIn } from './linked-data.ts'

/** How pages mark a price and its currency: in their head, or else in their text. */
const MARKS = [
  ['meta[property$="price:amount"]', 'meta[property$="price:currency"]'],
  ['[itemprop="price"]', '[itemprop="priceCurrency"]'],
]

const isOf = (type: RegExp) => (record: Record<string, unknown>) => type.test(String(record['@type']))

/**
 * What the product costs that a page is about, as the page tells search engines: the search for the article drops the
 * box with the price. An article only mentions products, and a list of them has no price of its own.
 */
export function priceOf(document: PageDocument): string {
  const records = [...linkedData(document)]
  if (records.some(isOf(/Article|Posting/))) return ''
  const [product, ...others] = records.filter(isOf(/Product/))
  const own = new Set(recordsIn(product))
  const told = others.every((other) => own.has(other)) && toldPrice([...recordsIn(product, towardsPrices)])
  const price =
    told || MARKS.map((marks) => marks.map((mark) => onlyText(document, mark))).find(([price]) => price)
  return price ? oneLine(`Price: ${price.join(' ')}`) : ''
}

/** A product's record may hold its neighbours, too: only these lead to its own prices and those of its kinds. */
const towardsPrices = ({ offers, hasVariant, priceSpecification }: Record<string, unknown>) => [
  offers,
  hasVariant,
  priceSpecification,
]

/** The price, or the lowest and the highest, and the currency. */
function toldPrice(offers: Record<string, unknown>[]): [price: string, currency: unknown] | undefined {
  const currency = offers.find(({ priceCurrency }) => priceCurrency)?.priceCurrency ?? ''
  const prices = offers
    .filter(({ priceCurrency }) => (priceCurrency || currency) === currency)
    // One with another type is what it did cost, or should.
    .filter(({ priceType }) => !priceType || /SalePrice/.test(String(priceType)))
    .flatMap(({ price, lowPrice, highPrice }) => [price, lowPrice, highPrice].map(Number))
    .filter((price) => price > 0)
  const range = new Set([Math.min(...prices), Math.max(...prices)])
  return prices.length ? [[...range].join(' to '), currency] : undefined
}

/** A page that says it of several things says it of none. */
function onlyText(document: PageDocument, marks: string): string {
  const texts = Array.from(document.querySelectorAll(marks), (element) =>
    oneLine(element.getAttribute('content') ?? element.textContent),
  )
  return new Set(texts).size === 1 ? texts[0] : ''
}
