/** Where the caret goes in a block that is about to become active; left on the block's element for its editor. */
export interface CaretHint {
  offset?: number;
  /** With an offset: where the selection ends. */
  end?: number;
  direction?: 'up' | 'down';
  x?: number;
}

/** The column that the caret keeps while it is led up and down, also through shorter lines. */
export const caretColumn: { x: number | null } = { x: null };

export function blockElementOf(element: Element): HTMLElement | null {
  return element.closest<HTMLElement>('[data-block-id]');
}

export function leaveCaretHint(blockElement: HTMLElement, { offset, end, direction, x }: CaretHint): void {
  const { dataset } = blockElement;
  delete dataset.richTextCaretOffset;
  delete dataset.richTextCaretEnd;
  delete dataset.richTextCaretDirection;
  delete dataset.richTextCaretX;
  if (offset !== undefined) dataset.richTextCaretOffset = String(offset);
  if (end !== undefined) dataset.richTextCaretEnd = String(end);
  if (direction !== undefined) dataset.richTextCaretDirection = direction;
  if (x !== undefined) dataset.richTextCaretX = String(x);
}

const numberOf = (text: string | undefined) =>
  text === undefined || !Number.isFinite(Number(text)) ? undefined : Number(text);

export function takeCaretHint(blockElement: HTMLElement): CaretHint {
  const { richTextCaretOffset, richTextCaretEnd, richTextCaretDirection, richTextCaretX } = blockElement.dataset;
  leaveCaretHint(blockElement, {});
  return {
    offset: numberOf(richTextCaretOffset),
    end: numberOf(richTextCaretEnd),
    direction:
      richTextCaretDirection === 'up' || richTextCaretDirection === 'down' ? richTextCaretDirection : undefined,
    x: numberOf(richTextCaretX),
  };
}
