/*
 * Builds the actions behind the recorder's settings: saving them to a file, reading them back,
 * resetting them and trying out system audio. The first three run through one shared wrapper that
 * turns the outcome into a single success or error notice. Import and reset also pass the
 * resulting options to the caller's callback, so the running recorder follows what was stored.
 */
import type { TextNotice } from '../../core/notices/NotificationProvider';
import { saveAttachment } from '../../core/saveExportFile';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { stopTracks } from '../recordings/recorderRules';
import { toWorkingOptions, type WorkingOptions } from './recordingOptions';
import { screenRecordingSettings as settings } from './ScreenRecordingSettings';

/** Export, import, reset and the system audio test; each reports how it went. */
export function createSettingsActions(notify: (notice: TextNotice) => void, apply: (options: WorkingOptions) => void) {
  // Resolves even when the work fails: the error is logged in full, while the user sees just the
  // fixed failure text.
  async function report(success: string, failure: string, work: () => Promise<unknown>): Promise<void> {
    try {
      await work();
      notify({ type: 'success', message: success });
    } catch (error) {
      logger.error(`[ScreenRecorder] ${failure}:`, error);
      notify({ type: 'error', message: failure });
    }
  }
  return {
    exportSettings: () =>
      report('Settings exported successfully!', 'Failed to export settings', async () => {
        const file = new Blob([await settings.exportSettings()], { type: 'application/json' });
        // The name carries the first ten characters of the ISO time, which is the UTC day and can
        // differ from the local one near midnight.
        await saveAttachment(file, `screen-recording-settings-${new Date().toISOString().slice(0, 10)}.json`);
      }),
    // Reading, importing and applying count as one piece of work, so a failure in an earlier step
    // leaves the current options untouched.
    importSettings: (file: File) =>
      report('Settings imported successfully!', 'Failed to import settings', async () =>
        apply(toWorkingOptions(await settings.importSettings(await file.text()))),
      ),
    reset: () =>
      report('Settings reset to defaults!', 'Failed to reset settings', async () =>
        apply(toWorkingOptions(await settings.resetToDefaults())),
      ),
    // Does not use the shared wrapper, because a stream without audio is a warning rather than a
    // failure. Dismissing the browser's prompt rejects and ends in the error notice.
    async testSystemAudio(): Promise<void> {
      try {
        // Browsers share no sound without a picture.
        const stream = await navigator.mediaDevices.getDisplayMedia({ audio: true, video: true });
        const count = stream.getAudioTracks().length;
        stopTracks(stream);
        if (count > 0)
          notify({ type: 'success', message: `System audio test successful. Found ${count} audio track(s).` });
        else notify({ type: 'warning', message: 'No system audio detected. Try selecting a tab with audio content.' });
      } catch (error) {
        notify({ type: 'error', message: `System audio test failed: ${errorText(error, 'Unknown error')}` });
      }
    },
  };
}
