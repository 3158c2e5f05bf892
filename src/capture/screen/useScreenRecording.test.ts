// @vitest-environment happy-dom
import { renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { screenRecordingSettings } from './ScreenRecordingSettings';
import { useScreenRecording } from './useScreenRecording';

const updateSettings = vi.fn();
// The factory's function reads updateSettings when the hook renders, not when the mock is set up.
// Each render gets the same function, so the hook's effect is not restarted.
vi.mock('../../core/settings/SettingsProvider', () => ({ useSettings: () => ({ updateSettings }) }));

it('saves only the options that were changed here', async () => {
  // The microphone differs from the defaults but comes from storage, so it must not appear among
  // the saved changes.
  const stored = { ...screenRecordingSettings.defaultSettings, includeMicrophone: false };
  vi.spyOn(screenRecordingSettings, 'getSettings').mockResolvedValue(stored);
  const save = vi.spyOn(screenRecordingSettings, 'saveSettings').mockResolvedValue(stored);
  const { result, unmount } = renderHook(() => useScreenRecording('anna'));
  const { store } = result.current;
  await vi.waitFor(() => expect(store.getState().settingsLoaded).toBe(true));
  store.setState(({ recordingOptions }) => ({ recordingOptions: { ...recordingOptions, includeSystemAudio: true } }));
  // Unmounting before the one-second delay has passed makes the cleanup save the pending change.
  unmount();
  expect(save.mock.calls).toEqual([[{ includeSystemAudio: true }]]);
});
