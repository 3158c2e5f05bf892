import { copyTextToClipboard, runCopyCommand } from '../../platform/clipboard';
import type { EditorBlock } from '../../shared/records';
import {
  BLOCK_CLIPBOARD_MIME,
  blocksToClipboardHtml,
  blocksToClipboardText,
  serializeBlockClipboard,
} from '../model/clipboard';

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
    const clipboardEntry = (type: string, data: string) => ({ [type]: new Blob([data], { type }) });
    await navigator.clipboard.write([
      new ClipboardItem({ ...clipboardEntry('text/html', markup), ...clipboardEntry('text/plain', text) }),
    ]);
    return;
  }
  await copyTextToClipboard(text);
}
