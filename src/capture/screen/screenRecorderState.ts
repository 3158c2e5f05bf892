import type { TranscriptText } from '../recordings/liveTranscript';
import type { RecordingSave, SavedRecording } from '../recordings/RecordingSave';
import type { WorkingOptions } from './recordingOptions';
import type { ScreenSources } from './ScreenSources';

export type RecordingStatus = 'idle' | 'preparing' | 'recording' | 'paused' | 'stopping';

export interface ScreenRecorderState {
  recordingStatus: RecordingStatus;
  /** Whole seconds, without pauses. */
  recordingTime: number;
  error: string | null;
  transcript: TranscriptText;
  /** In the Android shell a preview is active without any stream. */
  isPreviewActive: boolean;
  streams: Pick<ScreenSources, 'screen' | 'webcam' | 'composite'> | null;
  /** What the held streams really record; null while none are held. */
  liveSources: ReturnType<ScreenSources['describe']> | null;
  settingsLoaded: boolean;
  recordingOptions: WorkingOptions;
  /** The last recording, until it has a page. */
  save: RecordingSave | null;
  lastSavedRecording: SavedRecording | null;
}

export const isRecording = ({ recordingStatus }: ScreenRecorderState): boolean =>
  recordingStatus === 'recording' || recordingStatus === 'paused';
