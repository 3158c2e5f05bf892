import type { SavedRecording } from './RecordingSave';

export const SCREEN_RECORDING_SAVED = 'Screen recording saved to TalvoDocs!';

export function describeSavedAudio(transcript: string | undefined, { transcriptionInitiated }: SavedRecording): string {
  if (transcript) return 'Private transcription saved to TalvoDocs successfully!';
  return `Recording saved to TalvoDocs.${transcriptionInitiated ? ' Transcription will continue in the background.' : ''}`;
}
