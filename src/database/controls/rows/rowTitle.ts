/*
 * Makes plain text of a row's title, whatever shape it is stored in.
 */
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { runsToText } from '../../../shared/textRuns';

function textOf(value: unknown): string {
  if (typeof value === 'string') return value.trim();
  if (Array.isArray(value)) return runsToText(value).trim();
  if (!isRecord(value)) return '';
  const { text, name, title, plain_text } = value;
  // The first string wins, even an empty one: `{ text: { content: 'A' }, name: 'B' }` gives "A".
  const found = [isRecord(text) ? text.content : text, name, title, plain_text].find(
    (part) => typeof part === 'string',
  );
  return typeof found === 'string' ? found.trim() : '';
}

/** A row's title as menus name it. */
export function getRowTitle({ properties, title }: DatabaseRow): string {
  // Only null and undefined are passed over; an empty title ends the search and becomes
  // "Untitled".
  const present = [properties.title, properties.name, title].find((value) => value !== undefined && value !== null);
  return textOf(present) || 'Untitled';
}
