/*
 * Lays out the screen recording page and places the recorder on it for the signed-in user. Loading
 * the module also puts the settings functions on `window`, so the console can call them before the
 * page is shown.
 */
import { usePageMetadata } from '../../core/app/pageMetadata';
import { useAuth } from '../../core/auth/useAuth';
import { cx } from '../../kit/cx';
import { ScreenHeader } from '../../kit/ScreenHeader';
import type { JsonRecord } from '../../shared/json';
import capture from '../capture.module.css';
import { ScreenRecorder } from './ScreenRecorder';
import styles from './ScreenRecorder.module.css';
import { screenRecordingSettings as settings } from './ScreenRecordingSettings';

// For the developer console.
Object.assign(window, {
  screenRecordingSettings: {
    // Wrapped in arrows because the methods use `this`. A bare reference would be called with the
    // `window` object's entry as `this` and miss the class's fields.
    get: () => settings.getSettings(),
    save: (changes: JsonRecord) => settings.saveSettings(changes),
    reset: () => settings.resetToDefaults(),
    export: () => settings.exportSettings(),
    import: (file: unknown) => settings.importSettings(file),
  },
  cleanupScreenRecordingSettings: () => settings.cleanupOldSettings(),
});

export function ScreenRecordingPage() {
  // Without a user the heading is still shown but the recorder is left out, because it needs an
  // account id for its storage paths.
  const { user } = useAuth();
  usePageMetadata({ title: 'Screen Recording' });
  return (
    <div className={cx('screen-recording-page', styles.page)}>
      <ScreenHeader
        title="Screen Recording"
        description="Record your screen with optional webcam overlay and audio. Recordings are automatically saved to your TalvoDocs library."
      />
      <section className={capture.stack} aria-labelledby="async-recording">
        <div>
          <h2 id="async-recording">Async Recording</h2>
          <p className={capture.muted}>
            Capture a walkthrough, bug report, or demo and save it directly into TalvoDocs for transcription and
            follow-up AI workflows.
          </p>
        </div>
        {user && <ScreenRecorder userId={user.id} />}
      </section>
    </div>
  );
}
