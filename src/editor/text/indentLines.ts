const STEP = '  ';

/** Moves the lines that a selection touches by one step to the right, or back; the selection stays on the same words. */
export function indentLines(text: string, selected: { start: number; end: number }, isBack: boolean) {
  const { start, end } = selected;
  const first = text.slice(0, start).lastIndexOf('\n') + 1;
  // A selection that ends before the first letter of a line has not reached it.
  const reached = end > start && text[end - 1] === '\n' ? end - 1 : end;
  const last = text.indexOf('\n', reached);
  const to = last < 0 ? text.length : last;
  const lines = text.slice(first, to).split('\n');
  const moved = lines.map((line) => (isBack ? line.replace(/^(?:\t| {1,2})/, '') : line && STEP + line));
  const shift = (moved[0] ?? '').length - (lines[0] ?? '').length;
  const changed = text.slice(0, first) + moved.join('\n') + text.slice(to);
  const from = Math.max(first, start + shift);
  return { text: changed, start: from, end: Math.max(from, end + changed.length - text.length) };
}
