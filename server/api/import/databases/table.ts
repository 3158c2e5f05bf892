/** A database as an export shows it, before its columns have types. */

export interface Cell {
  text: string;
  /** What only the HTML form tells. */
  options?: Array<{ name: string; color: string }>;
  people?: string[];
  links?: Array<{ href: string; text: string }>;
  /** The folder that the cell's links start from. */
  folder: string;
}

export interface TableRow {
  /** Its id in the export; a CSV has none. */
  id: string | null;
  title: string;
  /** By the names of the columns. */
  cells: Map<string, Cell>;
}

export interface Table {
  titleName: string;
  /** The other columns in their order, each with its type where the export names one. */
  columns: Map<string, string | undefined>;
  rows: TableRow[];
  /** The columns that are blank in some lines of the table's file. Pages that have no line there do not count. */
  blanks?: ReadonlySet<string>;
}

export const isFilled = (cell: Cell | undefined): cell is Cell =>
  cell !== undefined && (cell.text !== '' || cell.links !== undefined);

/** A value as it is the same in every file: links to pages are written from different folders, so their ids count. */
export function comparableText(cell: Cell | undefined): string {
  const text = cell?.links?.map(({ href }) => href).join() ?? cell?.text ?? '';
  const ids = text.match(/[0-9a-f]{32}(?=\.(?:md|csv|html)|\?)/g);
  return ids?.join() ?? cell?.text.replace(/\s+/g, ' ').trim() ?? '';
}

/** Names as they are, but none empty and none twice. */
export function distinctNames(names: readonly string[]): string[] {
  const taken = new Set<string>();
  // A table can have thousands of columns of one name.
  const counts = new Map<string, number>();
  return names.map((written) => {
    const base = written.trim() || 'Property';
    let name = base;
    let count = counts.get(base) ?? 1;
    while (taken.has(name)) name = `${base} ${++count}`;
    counts.set(base, count);
    taken.add(name);
    return name;
  });
}
