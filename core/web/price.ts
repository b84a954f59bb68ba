import { oneLine } from '../../common/text.ts'
import type { PageDocument } from './dom.ts'
import { linkedData, recordsIn } from './linked-data.ts'

const SHOWN = 'meta[property$="price:amount"], [itemprop="price"]'

const isOf = (type: RegExp) => (record: Record<string, unknown>) => type.test(String(record['@type']))

/**
 * What the product costs that a page is about, as the page tells search engines: the search for the article drops the
 * box with the price. An article only mentions products, and a list of them has no price of its own.
 */
export function priceOf(document: PageDocument): string {
  const records = [...linkedData(document)]
  if (records.some(isOf(/Article/))) return ''
  const products = records.filter(isOf(/Product/))
  const own = new Set(recordsIn(products[0]))
  const offers = products.every((product) => own.has(product)) ? [...own] : []
  const prices = offers
    .flatMap(({ price, lowPrice, highPrice }) => [price, lowPrice, highPrice].map(Number))
    .filter((price) => price > 0)
  if (prices.length) {
    const range = [...new Set([Math.min(...prices), Math.max(...prices)])].join(' to ')
    const currency = offers.find(({ priceCurrency }) => priceCurrency)?.priceCurrency ?? ''
    return oneLine(`Price: ${range} ${currency}`)
  }
  const shown = Array.from(document.querySelectorAll(SHOWN), (element) =>
    oneLine(element.getAttribute('content') ?? element.textContent),
  )
  return new Set(shown).size === 1 && shown[0] ? `Price: ${shown[0]}` : ''
}
