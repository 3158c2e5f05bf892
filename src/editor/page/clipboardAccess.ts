import { copyTextToClipboard, runCopyCommand } from '../../platform/clipboard';
import type { EditorBlock } from '../../shared/records';
import {
  BLOCK_CLIPBOARD_MIME,
  blocksToClipboardHtml,
  blocksToClipboardText,
  serializeBlockClipboard,
} from '../model/clipboard';

/** The blocks themselves for another page, markup for other programs, and plain text. */
export function writeBlocks(data: DataTransfer, blocks: readonly EditorBlock[], text: string): void {
  data.setData(BLOCK_CLIPBOARD_MIME, serializeBlockClipboard(blocks));
  data.setData('text/html', blocksToClipboardHtml(blocks));
  data.setData('text/plain', text);
}

export async function copyBlocksToClipboard(
  blocks: readonly EditorBlock[],
  text = blocksToClipboardText(blocks),
): Promise<void> {
  let written = false;
  // Browsers copy nothing while no text is selected, and a divider has none.
  const copied = runCopyCommand(text || ' ', (event) => {
    if (!event.clipboardData) return;
    writeBlocks(event.clipboardData, blocks, text);
    event.preventDefault();
    event.stopImmediatePropagation();
    written = true;
  });
  if (copied && written) return;
  if (typeof ClipboardItem !== 'undefined' && typeof navigator.clipboard?.write === 'function') {
    const clipboardEntry = (type: string, data: string) => ({ [type]: new Blob([data], { type }) });
    await navigator.clipboard.write([
      new ClipboardItem({
        ...clipboardEntry('text/html', blocksToClipboardHtml(blocks)),
        ...clipboardEntry('text/plain', text),
      }),
    ]);
    return;
  }
  await copyTextToClipboard(text);
}
