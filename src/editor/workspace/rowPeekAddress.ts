export const PEEK_MODES = ['side_peek', 'center_peek'] as const;
export type PeekMode = (typeof PEEK_MODES)[number];

/** A database row that is open beside or over the page. */
export interface PeekedRow {
  rowId: string;
  mode: PeekMode;
}

/** The row that an address shows beside its page. */
export function readRowPeek(search: string): PeekedRow | null {
  const query = new URLSearchParams(search);
  for (const mode of PEEK_MODES) {
    const rowId = query.get(mode)?.trim();
    if (rowId) return { rowId, mode };
  }
  return null;
}

/** The query with another row beside the page, or none; all that others keep in it stays. */
export function withRowPeek(search: string, peek: PeekedRow | null): string {
  const query = new URLSearchParams(search);
  for (const mode of PEEK_MODES) query.delete(mode);
  if (peek) query.set(peek.mode, peek.rowId);
  const text = query.toString();
  return text && `?${text}`;
}
