/** A stretch of one block's plain text, in character offsets; `start` is never after `end`. */
export interface BlockTextSelection {
  blockId: string;
  start: number;
  end: number;
}

export function caretAt(blockId: string, offset: number): BlockTextSelection {
  return { blockId, start: offset, end: offset };
}
