import type { EditorBlock } from '../../shared/records';
import {
  BLOCK_CLIPBOARD_MIME,
  blocksToClipboardHtml,
  blocksToClipboardText,
  serializeBlockClipboard,
} from '../model/clipboard';

/** Runs the browser's copy command over a hidden text; `onCopy` may put more on the clipboard. */
function runCopyCommand(text: string, onCopy?: (event: ClipboardEvent) => void): boolean {
  const field = document.createElement('textarea');
  field.value = text;
  field.readOnly = true;
  field.style.cssText = 'position: fixed; top: -1000px; opacity: 0';
  const focused = document.activeElement;
  document.body.append(field);
  if (onCopy) document.addEventListener('copy', onCopy, { once: true, capture: true });
  try {
    field.select();
    return document.execCommand('copy');
  } finally {
    if (onCopy) document.removeEventListener('copy', onCopy, { capture: true });
    field.remove();
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  }
}

/** The blocks themselves for another page, markup for other programs, and plain text. */
export async function copyBlocksToClipboard(blocks: readonly EditorBlock[]): Promise<void> {
  const text = blocksToClipboardText(blocks);
  const markup = blocksToClipboardHtml(blocks);
  let written = false;
  const copied = runCopyCommand(text, (event) => {
    if (!event.clipboardData) return;
    event.clipboardData.setData(BLOCK_CLIPBOARD_MIME, serializeBlockClipboard(blocks));
    event.clipboardData.setData('text/html', markup);
    event.clipboardData.setData('text/plain', text);
    event.preventDefault();
    event.stopImmediatePropagation();
    written = true;
  });
  if (copied && written) return;
  if (typeof ClipboardItem !== 'undefined' && typeof navigator.clipboard?.write === 'function') {
    const flavour = (type: string, data: string) => ({ [type]: new Blob([data], { type }) });
    await navigator.clipboard.write([
      new ClipboardItem({ ...flavour('text/html', markup), ...flavour('text/plain', text) }),
    ]);
    return;
  }
  await copyTextToClipboard(text);
}

export async function copyTextToClipboard(text: string): Promise<void> {
  if (typeof navigator !== 'undefined' && typeof navigator.clipboard?.writeText === 'function') {
    await navigator.clipboard.writeText(text);
    return;
  }
  if (typeof document !== 'undefined' && !runCopyCommand(text)) throw new Error('The browser refused to copy.');
}
