const MOST_NAMED = 12;

/** Something that would lack the values of a property. */
export interface PropertyReader {
  /** Of a property, or "automation" or "view". */
  type: string;
  name: string;
  /** The title of its database, where that is another one. */
  place?: string;
}

/** The readers in words, such as `the formula "Total" and the view "Open" of "Tasks"`. */
export function nameReaders(readers: readonly PropertyReader[]): string {
  const names = readers.map(({ type, name, place }) => `the ${type} "${name}"${place ? ` of "${place}"` : ''}`);
  const more = names.length - MOST_NAMED;
  const named = more > 0 ? [...names.slice(0, MOST_NAMED), `${more} more`] : names;
  return new Intl.ListFormat('en').format(named);
}
