/*
 * Turns files into attachments of the message being written. Files with problems are reported
 * together and skipped; the others are read one after another and stored if the chat still has
 * room. A failed read or a lack of room costs only that file, and the rest go on.
 */
import { useCallback } from 'react';
import { useNotification } from '../../core/notices/NotificationProvider';
import { logger } from '../../shared/logger';
import { attachmentProblems, readAttachment } from './attachments';
import { findRoomProblem } from './chatRoom';
import { chatStore, selectCurrent } from './chatStore';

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
      // Counts the files that found no room; `reason` keeps the latest problem only.
      let [leftOut, reason] = [0, ''];
      for (const file of files.filter((file) => attachmentProblems(file).length === 0)) {
        try {
          const attachment = await readAttachment(file);
          // Read after the wait, with no further wait before the write, so attachments changed
          // during the reading are not overwritten.
          const state = chatStore.getState();
          const attachments = [...state.attachments, attachment];
          const problem = findRoomProblem({ input: state.input, attachments }, selectCurrent(state)?.messages);
          // The loop goes on, so a later file may still fit.
          if (problem) [leftOut, reason] = [leftOut + 1, problem];
          else chatStore.setState({ attachments });
        } catch (error) {
          logger.error('[MainChat] Invalid data URL for image', error);
          showNotification({ title: 'Attachment failed', message: `${file.name} could not be read as an image.` });
        }
      }
      if (leftOut > 0) {
        const count = leftOut === 1 ? '1 image was' : `${leftOut} images were`;
        showNotification({ title: 'Attachment skipped', message: `${reason} ${count} left out.` });
      }
    },
    [showNotification],
  );
}
