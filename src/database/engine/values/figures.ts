/*
 * Computed figures as a pocket calculator shows them. The platform counts in binary fractions, where 0.1 + 0.2 is a
 * little more than 0.3 and 1.1 × 1.15 a little less than 1.265, which would be rounded down.
 */

/** How many digits a number has before that error begins. */
const DIGITS = 15;

/** The number without that error. */
export const withoutNoise = (number: number): number =>
  Number.isInteger(number) ? number : Number(number.toPrecision(DIGITS));

/** Rounds halves away from zero, as number cells do. */
export function roundTo(number: number, decimals = 0): number {
  const shifted = withoutNoise(shift(Math.abs(number), decimals));
  return Math.sign(number) * shift(Math.round(shifted), -decimals) || 0;
}

/** Moves the decimal point in the written number, as multiplying brings an error of its own. */
function shift(number: number, places: number): number {
  const [digits, exponent = '0'] = String(number).split('e');
  return Number(`${digits}e${Number(exponent) + places}`);
}

function endsWithin(number: number, decimals: number): boolean {
  const scale = 10 ** decimals;
  return Math.round(number * scale) / scale === number;
}

/**
 * Gives the average or median of the numbers two decimals, or as many as they have, up to `most`. One that two decimals
 * would round to nothing keeps its own.
 */
export function roundAverage(average: number, numbers: readonly number[], most = DIGITS): number {
  if (roundTo(average, 2) === 0) return withoutNoise(average);
  let decimals = 2;
  for (const number of numbers) {
    while (decimals < most && !endsWithin(number, decimals) && !endsWithin(withoutNoise(number), decimals)) {
      decimals += 1;
    }
  }
  return roundTo(average, decimals);
}

/** What footers, charts, rollups and formulas make of many numbers, in one pass. */
export class Tally {
  count = 0;
  min = Number.POSITIVE_INFINITY;
  max = Number.NEGATIVE_INFINITY;
  #sum = 0;
  /** What the sum was too short to hold, which would show after some thousand amounts. */
  #rest = 0;

  static of(numbers: Iterable<number>): Tally {
    const tally = new Tally();
    for (const number of numbers) tally.add(number);
    return tally;
  }

  add(number: number): void {
    const sum = this.#sum + number;
    const isLarger = Math.abs(this.#sum) >= Math.abs(number);
    this.#rest += isLarger ? this.#sum - sum + number : number - sum + this.#sum;
    this.#sum = sum;
    this.count += 1;
    if (number < this.min) this.min = number;
    if (number > this.max) this.max = number;
  }

  get sum(): number {
    // Beyond the largest number there is no rest.
    return Number.isFinite(this.#sum) ? withoutNoise(this.#sum + this.#rest) : this.#sum;
  }

  get average(): number {
    return this.count === 0 ? 0 : this.sum / this.count;
  }

  get range(): number {
    return withoutNoise(this.max - this.min);
  }
}
