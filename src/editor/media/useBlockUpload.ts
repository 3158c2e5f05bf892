import { useEditor } from '../page/EditorContext';
import { type UploadFailure, useUpload } from './useUpload';

/** An upload that fills an empty block. The filled block takes the focus, unless the user went on elsewhere. */
export function useBlockUpload(blockId: string, send: (file: File) => Promise<void>, failure: UploadFailure) {
  const { editor } = useEditor();
  return useUpload(async (file) => {
    await send(file);
    const focused = document.activeElement;
    if (focused === document.body || document.getElementById(`block-${blockId}`)?.contains(focused)) {
      editor.focusBlock(blockId);
    }
  }, failure);
}
