const CURRENCY = String.raw`\p{Sc}|CHF|EUR|GBP|USD`;
const UNIT_BEFORE = new RegExp(String.raw`^([-+]?)(?:${CURRENCY})\s*`, 'u');
const UNIT_BEHIND = new RegExp(`(?:${CURRENCY}|%)$`, 'u');
const WITH_POINT = /^[-+]?(?:\d+|[1-9]\d{0,2}([,'’\s])\d{3}(?:\1\d{3})*)(?:\.\d+)?$/;
const WITH_COMMA = /^[-+]?(?:\d+|[1-9]\d{0,2}([.'’\s])\d{3}(?:\1\d{3})*),\d+$/;

/**
 * The number that people and spreadsheets write as "1,234.50", "1.234,50 €" or "60%"; null for any other text. As in a
 * number field, three digits after a lone comma are thousands.
 */
export function readNumberText(text: string): number | null {
  const amount = text.trim().replace('\u2212', '-').replace(UNIT_BEFORE, '$1').replace(UNIT_BEHIND, '').trim();
  if (WITH_POINT.test(amount)) return Number(amount.replace(/[^\d.-]/g, ''));
  return WITH_COMMA.test(amount) ? Number(amount.replace(/[^\d,-]/g, '').replace(',', '.')) : null;
}
