import { copyTextToClipboard, runCopyCommand } from '../../platform/clipboard';
import type { EditorBlock } from '../../shared/records';
import {
  BLOCK_CLIPBOARD_MIME,
  blocksToClipboardHtml,
  blocksToClipboardText,
  blocksToLines,
  serializeBlockClipboard,
  TEXT_OF_BLOCKS_MIME,
} from '../model/clipboard';

interface CopyOptions {
  /** As text that goes on in the line it is pasted into, not as whole blocks. */
  isText?: boolean;
}

const plainText = (blocks: readonly EditorBlock[], { isText }: CopyOptions) =>
  // The browser's own text has empty lines wherever the page leaves room.
  isText ? blocks.map((block) => blocksToLines([block])).join('\n') : blocksToClipboardText(blocks);

/** The blocks themselves for another page, markup for other programs, and plain text. */
export function writeBlocks(data: DataTransfer, blocks: readonly EditorBlock[], options: CopyOptions = {}): void {
  data.setData(BLOCK_CLIPBOARD_MIME, serializeBlockClipboard(blocks));
  data.setData('text/html', blocksToClipboardHtml(blocks));
  data.setData('text/plain', plainText(blocks, options));
  if (options.isText) data.setData(TEXT_OF_BLOCKS_MIME, 'true');
}

export async function copyBlocksToClipboard(blocks: readonly EditorBlock[], options: CopyOptions = {}): Promise<void> {
  const text = plainText(blocks, options);
  let written = false;
  // Browsers copy nothing while no text is selected, and a divider has none.
  const copied = runCopyCommand(text || ' ', (event) => {
    if (!event.clipboardData) return;
    writeBlocks(event.clipboardData, blocks, options);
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
