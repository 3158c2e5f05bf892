/*
 * Puts the screen recorder together: one engine per component holds the state, and the controls,
 * status, save progress, live transcript, preview and settings dialog are all drawn from its
 * store. User actions go to the engine and return as new state. Separately, a subscription watches
 * for a newly saved recording, announces it and then opens its page.
 */
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { navigateInApp } from '../../core/links/openLink';
import { useNotification } from '../../core/notices/NotificationProvider';
import { cx } from '../../kit/cx';
import { Dialog, DialogContent } from '../../kit/Dialog';
import { StateLine } from '../../kit/States';
import { buildPagePath } from '../../shared/pagePaths';
import capture from '../capture.module.css';
import { joinTranscript } from '../recordings/liveTranscript';
import { describeSavedScreen } from '../recordings/recordingTexts';
import { SaveStatus } from '../recordings/SaveStatus';
import { RecorderControls, RecorderStatusBar } from './RecorderControls';
import { RecorderView } from './RecorderView';
import { RecordingSettingsPanel } from './RecordingSettingsPanel';
import styles from './ScreenRecorder.module.css';
import { isRecording } from './screenRecorderState';
import { useScreenRecording } from './useScreenRecording';

/**
 * Leaves the success notice a moment on screen before the page changes.
 */
const OPEN_DELAY_MS = 500;

export function ScreenRecorder({ userId }: { userId: string }) {
  const engine = useScreenRecording(userId);
  const state = useStore(engine.store);
  const { showNotification } = useNotification();
  const [areSettingsOpen, setSettingsOpen] = useState(false);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    // A subscription hears changes only, so a recording that was already saved when this effect
    // starts is not announced again.
    const unsubscribe = engine.store.subscribe(({ lastSavedRecording: saved }, before) => {
      // The store also reports every other change, such as the running clock. Comparing page ids
      // lets each saved page through once, even if the object around it is replaced.
      if (!saved || saved.pageId === before.lastSavedRecording?.pageId) return;
      showNotification({ type: 'success', message: describeSavedScreen(saved) });
      timer = setTimeout(() => navigateInApp(buildPagePath(saved.pageId)), OPEN_DELAY_MS);
    });
    // Closing the recorder within the delay cancels the navigation, so the user is not pulled away
    // from wherever they went. Clearing a timer that was never set does nothing.
    return () => {
      unsubscribe();
      clearTimeout(timer);
    };
  }, [engine, showNotification]);

  // Settled and interim words are shown as one text. It is empty outside a recording and before
  // the first words, which hides the section.
  const transcript = isRecording(state) ? joinTranscript(state.transcript) : '';
  return (
    <div className={cx('screen-recorder', capture.stack, styles.recorder)}>
      {!state.settingsLoaded && <StateLine state="loading">Loading your recording preferences...</StateLine>}
      <RecorderControls engine={engine} state={state} onOpenSettings={() => setSettingsOpen(true)} />
      <RecorderStatusBar state={state} />
      {state.error && (
        <p role="alert" className={capture.error}>
          {state.error}
        </p>
      )}
      {state.save && <SaveStatus save={state.save} />}
      {transcript && (
        <section className={cx(capture.card, styles.transcript)} aria-label="Live transcription">
          <strong>Live transcription</strong>
          <p>{transcript}</p>
        </section>
      )}
      <RecorderView state={state} onChange={engine.setRecordingOptions} />
      <Dialog open={areSettingsOpen} onOpenChange={setSettingsOpen}>
        <DialogContent className={styles.settingsDialog}>
          <RecordingSettingsPanel
            options={state.recordingOptions}
            isLoaded={state.settingsLoaded}
            onChange={engine.setRecordingOptions}
          />
        </DialogContent>
      </Dialog>
    </div>
  );
}
