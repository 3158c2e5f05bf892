/*
 * Gives a component the recording engine of its user and keeps the engine's options in step with
 * the stored settings. The engine lives in a module variable, so mounting again for the same user
 * finds the same one. While mounted, loaded settings flow into the engine's store, and later
 * changes in the store flow back to storage after a delay.
 */
import { useEffect } from 'react';
import { useSettings } from '../../core/settings/SettingsProvider';
import { logger } from '../../shared/logger';
import { toWorkingOptions } from './recordingOptions';
import { ScreenRecordingEngine } from './ScreenRecordingEngine';
import { screenRecordingSettings } from './ScreenRecordingSettings';

const SAVE_DELAY_MS = 1000;

let current: ScreenRecordingEngine | null = null;

function engineOf(userId: string): ScreenRecordingEngine {
  if (current?.userId === userId) return current;
  // Another user gets a new engine, and the previous one is told to stop listening before it is
  // replaced.
  current?.stopListening();
  current = new ScreenRecordingEngine(userId);
  return current;
}

/**
 * Loads the options, and saves those that were changed a second after each change, and at the end. The others may have
 * been changed elsewhere meanwhile.
 */
function syncOptions({ store }: ScreenRecordingEngine): () => void {
  let saved = store.getState().recordingOptions;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isStopped = false;
  const save = () => {
    clearTimeout(timer);
    timer = undefined;
    const options = store.getState().recordingOptions;
    // Compares by identity: a new webcamPosition object counts as a change even with equal
    // numbers.
    const changes = Object.entries(options).filter(([name, value]) => value !== Reflect.get(saved, name));
    saved = options;
    if (changes.length > 0) void screenRecordingSettings.saveSettings(Object.fromEntries(changes));
  };
  store.setState({ settingsLoaded: false });
  screenRecordingSettings
    .getSettings()
    .then((settings) => {
      // Settings that arrive after the cleanup must not overwrite the options in an engine that
      // may still be in use.
      if (isStopped) return;
      saved = toWorkingOptions(settings);
      store.setState({ recordingOptions: saved });
    })
    .catch((error: unknown) => logger.error('[useScreenRecording] Failed to load settings:', error))
    .finally(() => store.setState({ settingsLoaded: true }));
  const unsubscribe = store.subscribe((now, before) => {
    // The loaded options are set while settingsLoaded is still false, so loading does not trigger
    // a save.
    if (!now.settingsLoaded || now.recordingOptions === before.recordingOptions) return;
    clearTimeout(timer);
    timer = setTimeout(save, SAVE_DELAY_MS);
  });
  return () => {
    isStopped = true;
    unsubscribe();
    // A timer that is still set means unsaved changes; save clears it and writes them now.
    if (timer !== undefined) save();
  };
}

/** The user's screen recorder, for as long as its screen is mounted. */
export function useScreenRecording(userId: string): ScreenRecordingEngine {
  const engine = engineOf(userId);
  const { updateSettings } = useSettings();
  useEffect(() => engine.show(), [engine]);
  useEffect(() => {
    // The writer is set before syncing starts and removed after it stops, so the final save begins
    // while it is still there.
    screenRecordingSettings.writer = updateSettings;
    const stop = syncOptions(engine);
    return () => {
      stop();
      screenRecordingSettings.writer = null;
    };
  }, [engine, updateSettings]);
  return engine;
}
