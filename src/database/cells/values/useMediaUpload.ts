import { type DragEvent, useState } from 'react';
import { useNotification } from '../../../core/notices/NotificationProvider';
import { getFileErrorMessage, uploadEditorFile } from '../../../data/blocks/mediaStorage';
import type { MediaItem } from '../../../shared/databaseTypes';
import { generateUuid } from '../../../shared/ids';
import { logger } from '../../../shared/logger';
import { normalizeMediaItem } from '../../engine/values/media';

/** What an area inside has taken is not for the one around it. */
const isForArea = ({ dataTransfer, defaultPrevented }: DragEvent) =>
  !defaultPrevented && dataTransfer.types.includes('Files');

/**
 * Uploads chosen or dropped files and reports those that were stored. `dropArea` goes on the element that files are
 * dropped on; without `onAdded` it takes none.
 */
export function useMediaUpload(onAdded: ((items: MediaItem[]) => unknown) | undefined) {
  const { showNotification } = useNotification();
  const [running, setRunning] = useState(0);
  const [isOver, setOver] = useState(false);

  const upload = async (files: readonly File[]) => {
    if (files.length === 0) return;
    setRunning((count) => count + 1);
    const added: MediaItem[] = [];
    const lost: string[] = [];
    for (const file of files) {
      try {
        const { url, name, size, mimeType } = await uploadEditorFile(file);
        const record = { id: `media_${generateUuid()}`, name, url, size, mime_type: mimeType };
        added.push(normalizeMediaItem({ ...record, source: 'file' }));
      } catch (error) {
        logger.error('A file could not be uploaded:', error);
        // A file that is refused for what it is has a message of its own.
        const refusal = getFileErrorMessage(error, '');
        if (refusal) showNotification({ message: refusal, type: 'error' });
        else lost.push(`"${file.name}"`);
      }
    }
    if (lost.length > 0) {
      const message = `Could not upload ${lost.join(', ')}. Check your connection and try again.`;
      showNotification({ message, type: 'error' });
    }
    setRunning((count) => count - 1);
    if (added.length > 0) onAdded?.(added);
  };

  const dropArea = onAdded && {
    'data-drop-zone': isOver ? 'over' : '',
    onDragOver(event: DragEvent) {
      if (!isForArea(event)) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
      setOver(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setOver(false);
    },
    onDrop(event: DragEvent) {
      if (!isForArea(event)) return;
      event.preventDefault();
      setOver(false);
      void upload([...event.dataTransfer.files]);
    },
  };
  return { isUploading: running > 0, upload, dropArea };
}
