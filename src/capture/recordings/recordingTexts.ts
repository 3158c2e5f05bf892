/*
 * Puts together the sentences that users read once a recording is saved, or while it waits for its
 * account. The two describe functions choose a base sentence from the outcome and pass it through
 * a shared helper, which appends the reason when the recording ended for lack of room.
 */
import type { SavedRecording } from './RecordingSave';

export const ENDED_FOR_ROOM = 'The recording ended by itself, as there is no room for a longer one.';

/**
 * The reason goes last, after one space, so a message must be a complete sentence.
 */
const withReason = (message: string, { hasFilledRoom }: SavedRecording) =>
  hasFilledRoom ? `${message} ${ENDED_FOR_ROOM}` : message;

export const describeSavedScreen = (saved: SavedRecording): string =>
  withReason('Screen recording saved to TalvoDocs!', saved);

/** What whoever is signed in now hears of a recording that another account has made in this window. */
export const OTHER_ACCOUNT_TEXTS = {
  saving: 'The account has changed. Your recording is being saved in the account that it was made in.',
  saved: 'The account has changed. Your recording has been saved in the account that it was made in.',
  failed:
    'The account has changed. Your recording is kept in this window, and is saved when the account that it was made in is signed in again.',
};

export const KEPT_WHILE_SIGNED_OUT =
  'You are signed out. Recordings that are not saved yet are kept in this window, and are saved when their account is signed in again.';

export function describeSavedAudio(transcript: string | undefined, saved: SavedRecording): string {
  // An empty transcript counts as none and falls through to the plain message.
  if (transcript) return withReason('Private transcription saved to TalvoDocs successfully!', saved);
  // The leading space belongs to the optional sentence, so nothing trails when it is left out.
  const later = saved.transcriptionInitiated ? ' Transcription will continue in the background.' : '';
  return withReason(`Recording saved to TalvoDocs.${later}`, saved);
}
