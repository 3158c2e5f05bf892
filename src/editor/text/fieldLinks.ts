import type { RichTextSpan } from '../../shared/records';
import { followAddresses } from '../../shared/textLinks';
import { fieldSelection, placeFieldCaret } from './fieldCaret';

/** Each link of a field, with its words and the text that follows them. */
export type FieldLinks = ReadonlyMap<Element, RichTextSpan[]>;

const textBehind = (link: Element) => (link.nextSibling instanceof Text ? link.nextSibling : null);

export const findFieldLinks = (field: Element): FieldLinks =>
  new Map(
    Array.from(field.querySelectorAll('a[href]'), (link) => [
      link,
      [{ text: link.textContent ?? '', href: link.getAttribute('href') ?? '' }, { text: textBehind(link)?.data ?? '' }],
    ]),
  );

/** Lets the addresses in a changed field lead where they say now, as those in a text do. */
export function updateFieldLinks(field: HTMLElement, before: FieldLinks): void {
  const caret = fieldSelection(field);
  let isChanged = false;
  for (const [link, runs] of findFieldLinks(field)) {
    const linked = followAddresses(before.get(link) ?? runs, runs);
    if (linked === runs) continue;
    isChanged = true;
    const href = linked[0]?.href;
    if (!href) {
      link.replaceWith(...link.childNodes);
      continue;
    }
    link.setAttribute('href', href);
    const address = linked.map((run) => (run.href === href ? run.text : '')).join('');
    const goesOn = address.slice(link.textContent?.length);
    if (goesOn === '') continue;
    link.append(goesOn);
    textBehind(link)?.deleteData(0, goesOn.length);
  }
  if (isChanged && caret) placeFieldCaret(field, caret.end);
}
