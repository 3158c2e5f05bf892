import { linkedId } from '../archive/outline';
import type { Cell } from './table';

export interface RelatedRow {
  id: string;
  title: string;
}

const TITLED_LINK = /(.*?)(?:^| )\(((?:(?! \().)*?[0-9a-f]{32}(?:\.\w+|\?[\w=]*)?)\)(?:, |$)/gsy;

function linksOf({ text, links }: Cell): Array<{ href: string; text: string }> | null {
  if (links) {
    const around = links.reduce((rest, link) => rest.replace(link.text, ''), text);
    return /^[\s,]*$/.test(around) ? links : null;
  }
  if (!/[0-9a-f]{32}/.test(text)) return null;
  const titled = [...text.matchAll(TITLED_LINK)];
  if (titled.map(([whole]) => whole).join('') === text)
    return titled.map(([, title = '', href = '']) => ({ href, text: title }));
  // Old exports write the addresses alone.
  const addresses = text.split(', ');
  return addresses.every((href) => /^\S*\/\S+$/.test(href)) ? addresses.map((href) => ({ href, text: href })) : null;
}

/** The rows that a cell names, or null when it holds anything else. */
export function readRelatedRows(cell: Cell): RelatedRow[] | null {
  const rows = linksOf(cell)?.map(({ href, text }) => ({ id: linkedId(href), title: text }));
  return rows?.every((row): row is RelatedRow => row.id !== null) ? rows : null;
}
