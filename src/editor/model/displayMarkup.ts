/*
 * Turns stored text into the markup a block shows while nobody edits it. Each span is escaped,
 * wrapped in its marks and then, if it has a colour or a usable address, in a span or a link. The
 * pieces are joined in order, and a placeholder stands in when they give nothing.
 */
import { collectRichTextSpans } from '../../shared/blocks/plainText';
import { escapeHtml } from '../../shared/escape';
import type { RichTextSpan } from '../../shared/records';
import { linkifyRichText } from '../../shared/textLinks';
import { colorTokenToCssValue } from '../colors/colors';

const LINK_PROTOCOLS = new Set(['http:', 'https:', 'mailto:', 'tel:']);

function appOrigin(): string {
  return typeof window === 'undefined' || !window.location.origin.startsWith('http')
    ? 'https://app.invalid'
    : window.location.origin;
}

/** The address as it may stand in a link, or null. Paths of the app and "#" anchors pass. */
export function toSafeDisplayHref(href: unknown): string | null {
  if (typeof href !== 'string') return null;
  const text = href.trim();
  if (text === '') return null;
  try {
    // The base makes paths and anchors parse, so "/page" counts as http or https and passes, while
    // "javascript:x" does not. The text is returned as written, not as resolved.
    return LINK_PROTOCOLS.has(new URL(text, appOrigin()).protocol) ? text : null;
  } catch {
    return null;
  }
}

const MARK_ELEMENTS = [
  ['code', 'code'],
  ['bold', 'strong'],
  ['italic', 'em'],
  ['underline', 'u'],
  ['strikethrough', 's'],
] as const;

function spanToDisplayHtml(span: RichTextSpan): string {
  if (span.text === '') return '';
  // Escaping comes before the marks, which add real elements around the text.
  let html = escapeHtml(span.text);
  for (const [mark, element] of MARK_ELEMENTS) {
    if (span[mark]) html = `<${element}>${html}</${element}>`;
  }
  const color = colorTokenToCssValue(span.textColor, 'text');
  const href = toSafeDisplayHref(span.href);
  if (href === null) return color ? `<span style="color: ${color}">${html}</span>` : html;
  // Links to a page carry its id and stay in the same tab; others open a new one.
  const target = span.page_id
    ? ` data-page-id="${escapeHtml(span.page_id)}"`
    : ' target="_blank" rel="noopener noreferrer"';
  const style = `color: ${color ?? 'var(--accent-blue)'}; text-decoration: underline`;
  return `<a href="${escapeHtml(href)}"${target} style="${style}">${html}</a>`;
}

/** How a block's text looks while nobody writes in it. */
export function richTextToDisplayHtml(spans: unknown, placeholder = ''): string {
  const html = collectRichTextSpans(linkifyRichText(spans)).map(spanToDisplayHtml).join('');
  // Spans without text give no markup, so a block that has only those shows its placeholder.
  if (html !== '' || placeholder === '') return html;
  return `<span data-placeholder style="color: var(--fg-color-secondary)">${escapeHtml(placeholder)}</span>`;
}
