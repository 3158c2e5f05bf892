import { useEditor } from '../page/EditorContext';
import { type UploadFailure, useUpload } from './useUpload';

/** An upload that fills an empty block. The filled block takes the focus, unless the user went on elsewhere. */
export function useBlockUpload(blockId: string, send: (file: File) => Promise<void>, failure: UploadFailure) {
  const { editor } = useEditor();
  return useUpload(async (file) => {
    const block = document.getElementById(`block-${blockId}`);
    const isElsewhere = () => document.activeElement !== document.body && !block?.contains(document.activeElement);
    if (block && !isElsewhere()) {
      // The pressed button is disabled now, and what is typed on would go nowhere. On the block it begins a new line.
      block.tabIndex = -1;
      block.focus({ preventScroll: true });
    }
    await send(file);
    if (isElsewhere()) return;
    block?.blur();
    editor.focusBlock(blockId);
  }, failure);
}
