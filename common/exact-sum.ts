/** Numbers with up to this many decimals are added as whole numbers. */
const MAX_DECIMALS = 9

/**
 * Added one by one, 0.1 and 0.2 give 0.30000000000000004, and the error grows with every row. So prices are
 * added as cents.
 */
export function exactSum(numbers: number[]): number {
  for (let scale = 1; scale <= 10 ** MAX_DECIMALS; scale *= 10) {
    const sum = sumOfWholes(numbers, scale)
    if (sum !== undefined) return sum / scale
  }
  return compensatedSum(numbers)
}

/** The scaled sum; nothing when a scaled number is not whole, or the sum too large to be exact. */
function sumOfWholes(numbers: number[], scale: number): number | undefined {
  let sum = 0
  for (const number of numbers) {
    const whole = Math.round(number * scale)
    sum += whole
    if (whole / scale !== number || !Number.isSafeInteger(whole) || !Number.isSafeInteger(sum)) return
  }
  return sum
}

/** Neumaier's way: what each addition rounds off is added at the end. */
function compensatedSum(numbers: number[]): number {
  let sum = 0
  let lost = 0
  for (const number of numbers) {
    const next = sum + number
    lost += Math.abs(sum) >= Math.abs(number) ? sum - next + number : number - next + sum
    sum = next
  }
  return sum + lost
}
