import { useCallback } from 'react';
import { useNotification } from '../../core/notices/NotificationProvider';
import { logger } from '../../shared/logger';
import { attachmentProblems, readAttachment } from './attachments';
import { chatStore } from './chatStore';

/** Adds picked, dropped or pasted files to the next message, and says which ones it could not add. */
export function useAttachImages(): (files: readonly File[]) => Promise<void> {
  const { showNotification } = useNotification();
  return useCallback(
    async (files) => {
      const problems = files.flatMap(attachmentProblems);
      if (problems.length > 0) {
        logger.warn('[MainChat] Attachments skipped:', problems);
        showNotification({ title: 'Attachment skipped', message: problems.slice(0, 3).join('; ') });
      }
      for (const file of files.filter((file) => attachmentProblems(file).length === 0)) {
        try {
          const attachment = await readAttachment(file);
          chatStore.setState(({ attachments }) => ({ attachments: [...attachments, attachment] }));
        } catch (error) {
          logger.error('[MainChat] Invalid data URL for image', error);
          showNotification({ title: 'Attachment failed', message: `${file.name} could not be read as an image.` });
        }
      }
    },
    [showNotification],
  );
}
