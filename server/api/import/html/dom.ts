import { type DefaultTreeAdapterTypes, parse } from 'parse5';

export type HtmlNode = DefaultTreeAdapterTypes.ChildNode;
export type Element = DefaultTreeAdapterTypes.Element;

export const isElement = (node: HtmlNode): node is Element => 'tagName' in node;

export const attribute = (element: Element | undefined, name: string): string =>
  element?.attrs.find((entry) => entry.name === name)?.value ?? '';

export const hasClass = (element: Element, name: string): boolean =>
  attribute(element, 'class').split(/\s+/).includes(name);

/** `tag`, `.class` or `tag.class`. */
export function matches(element: Element, selector: string): boolean {
  const [tag, name] = selector.split('.');
  return (!tag || element.tagName === tag) && (!name || hasClass(element, name));
}

/** The outermost elements below that fit. */
export function findAll(parent: Element | undefined, selector: string, found: Element[] = []): Element[] {
  for (const child of childElements(parent)) {
    if (matches(child, selector)) found.push(child);
    else findAll(child, selector, found);
  }
  return found;
}

export function find(parent: Element | undefined, selector: string): Element | undefined {
  for (const child of childElements(parent)) {
    const found = matches(child, selector) ? child : find(child, selector);
    if (found) return found;
  }
  return undefined;
}

export const childElements = (parent: Element | undefined): Element[] => parent?.childNodes.filter(isElement) ?? [];

/** Elements that hold nobody's words. */
export const WORDLESS_TAGS = new Set(['script', 'style', 'link', 'svg', 'template', 'noscript']);

/** The words of a node; an equation is its source. */
export function textOf(node: HtmlNode | undefined): string {
  if (!node) return '';
  if (!isElement(node)) return 'value' in node ? node.value.replaceAll('\ufeff', '') : '';
  if (WORDLESS_TAGS.has(node.tagName)) return '';
  if (node.tagName === 'br') return '\n';
  const shown = (hasClass(node, 'katex') && find(node, 'annotation')) || node;
  return shown.childNodes.map(textOf).join('');
}

/** An id as file names write it. */
export const idOf = (element: Element): string => attribute(element, 'id').replaceAll('-', '');

/** The `html` element of a page. Each page repeats a long style sheet in its head, which is skipped. */
export function parsePage(html: string): Element | undefined {
  return parse(html.slice(Math.max(0, html.indexOf('<body')))).childNodes.find(isElement);
}
