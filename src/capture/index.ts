/*
 * Offers capture's parts to the rest of the app. The load functions use dynamic imports, so a
 * dialog or page is fetched only when asked for, and each resolves to the component itself instead
 * of its module.
 */
import { loadRecorder } from './recordings/loadRecorder';

export { ImportDialogProvider, useImportDialog } from './import/ImportDialogProvider';

export const loadImportDialog = async () => (await import('./import/ImportDialog')).ImportDialog;
export const loadImportHistoryPage = async () => (await import('./import/ImportHistoryPage')).ImportHistoryPage;

export { CaptureHost } from './CaptureHost';
export { openAudioRecorder } from './microphone/AudioRecorder';
export { getQuickTaskDatabaseOptions } from './quickTask/quickTaskApi';
export const loadScreenRecordingPage = async () =>
  (await loadRecorder(import('./screen/ScreenRecordingPage'))).ScreenRecordingPage;
export const loadWatchCompanion = async () => (await import('./watch/WatchCompanion')).WatchCompanion;
