const linkProtocols = new Set(['http:', 'https:', 'mailto:', 'tel:']);
const startsWithWww = /^www\./i;
const hasScheme = /^[a-z][a-z0-9+.-]*:/i;

function parseUrl(text: string): URL | null {
  try {
    const url = new URL(text);
    // Some browsers take "https://two words" for the address of a host named "two%20words".
    return url.hostname.includes('%') ? null : url;
  } catch {
    return null;
  }
}

/** The trimmed text as an address with a link protocol (http, https, mailto, tel), else the empty text. */
export function toSafeUrl(text: string, { allowProtocolLess = false } = {}): string {
  const trimmed = text.trim();
  if (!trimmed) return '';
  const address = allowProtocolLess && !hasScheme.test(trimmed) ? `https://${trimmed}` : trimmed;
  const url = parseUrl(address);
  return url && linkProtocols.has(url.protocol) ? address : '';
}

/** The text as an http or https address, else the empty text. "www." needs no scheme; other text only when allowed. */
export function toSafeHttpUrl(text: string, { allowProtocolLess = false } = {}): string {
  const address = toSafeUrl(text, { allowProtocolLess: allowProtocolLess || startsWithWww.test(text.trim()) });
  return /^https?:/i.test(address) ? address : '';
}
