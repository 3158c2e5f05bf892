const CURRENCY = String.raw`\p{Sc}|CHF|EUR|GBP|USD`;
const UNIT_BEFORE = new RegExp(String.raw`^([-+]?)(?:${CURRENCY})\s*`, 'u');
const UNIT_BEHIND = new RegExp(`(?:${CURRENCY}|%)$`, 'u');
const WITH_POINT = /^[-+]?(?:\d+|[1-9]\d{0,2}([,'’\s])\d{3}(?:\1\d{3})*)(?:\.\d+)?$/;
const WITH_COMMA = /^[-+]?(?:\d+|[1-9]\d{0,2}([.'’\s])\d{3}(?:\1\d{3})*)(?:,\d+)?$/;

/** Most numbers are whole or as ambiguous as "1,250". Passing over them here is much faster. */
const WITHOUT_HINT = /^\D*(?:\d+|[1-9]\d{0,2}[.,]\d{3})\D*$/;

const toAmount = (text: string): string =>
  text.trim().replace('\u2212', '-').replace(UNIT_BEFORE, '$1').replace(UNIT_BEHIND, '').trim();
const fromDecimalComma = (amount: string): number => Number(amount.replace(/[^\d,-]/g, '').replace(',', '.'));

/**
 * The number that people and spreadsheets write as "1,234.50", "1.234,50 €" or "60%"; null for any other text. As in a
 * number field, three digits after a lone comma are thousands.
 */
export function readNumberText(text: string): number | null {
  const amount = toAmount(text);
  if (WITH_POINT.test(amount)) return Number(amount.replace(/[^\d.-]/g, ''));
  // Dots alone can also stand in an address or a version.
  return amount.includes(',') && WITH_COMMA.test(amount) ? fromDecimalComma(amount) : null;
}

/** The same among numbers with a decimal comma, where "1.250" is a thousand and more, and "1,250" is not. */
export function readDecimalComma(text: string): number | null {
  const amount = toAmount(text);
  return WITH_COMMA.test(amount) ? fromDecimalComma(amount) : null;
}

export type DecimalSign = 'comma' | 'point' | 'unknown';

/** Which sign begins the decimals in a column: what "1.250" means shows only in the other values. */
export function findDecimalSign(texts: readonly string[]): DecimalSign {
  for (const text of texts) {
    if (WITHOUT_HINT.test(text)) continue;
    const amount = toAmount(text);
    const isPoint = WITH_POINT.test(amount);
    if (isPoint !== WITH_COMMA.test(amount)) return isPoint ? 'point' : 'comma';
  }
  return 'unknown';
}
