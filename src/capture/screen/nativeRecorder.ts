/*
 * Lets the Android shell record the screen and turns its result into a Blob. Starting hands the
 * shell the options, the API address and the user's session. The result comes back from the stop
 * call or through the stop listener, both in the same shape, and the reader then fetches the file
 * it points to. No recording state is kept here.
 */
import { BackendClient } from '../../core/backend/BackendClient';
import { resolveApiBaseUrl } from '../../core/config';
import { mobileShell, type ScreenRecordingResult } from '../../platform/mobile';
import { convertFileSrc, mobilePlatform } from '../../platform/shells';
import type { StopListening } from '../../platform/types';
import { getDeviceRecordingTimestamp } from '../recordings/recordingsService';

export type NativeRecordingResult = ScreenRecordingResult;

const UNAVAILABLE = 'Native Android screen recording is not available in this environment.';

export const isAndroidShell = (): boolean => mobilePlatform() === 'android';

/** The Android shell records by itself where its web view cannot capture the screen. */
export const usesNativeScreenRecorder = (): boolean => isAndroidShell() && !navigator.mediaDevices?.getDisplayMedia;

export async function startNativeAndroidRecording({
  includeMicrophone = true,
  quality = 'high',
} = {}): Promise<unknown> {
  if (!usesNativeScreenRecorder()) throw new Error(UNAVAILABLE);
  const { session } = (await BackendClient.auth.ensureFreshSession()).data;
  // A missing token or user id ends the start before the shell is called.
  if (!session?.access_token || !session.user.id) throw new Error('User not authenticated');
  const options = { includeMicrophone, quality, format: 'mp4', nativeAndroid: true } as const;
  return (await mobileShell()).startScreenRecording({
    ...options,
    apiUrl: resolveApiBaseUrl(),
    authToken: session.access_token,
    userId: session.user.id,
    recordingOptions: JSON.stringify(options),
    ...getDeviceRecordingTimestamp(),
  });
}

export async function stopNativeAndroidRecording(): Promise<NativeRecordingResult> {
  if (!isAndroidShell()) throw new Error(UNAVAILABLE);
  return (await mobileShell()).stopScreenRecording();
}

export async function onNativeAndroidRecordingStopped(
  handler: (recording: NativeRecordingResult) => void,
): Promise<StopListening> {
  // Elsewhere the caller gets a function that does nothing, so it can unsubscribe without checking
  // the platform.
  return isAndroidShell() ? (await mobileShell()).onScreenRecordingStopped(handler) : () => {};
}

export async function readNativeRecordingFile({ webPath, fileUri }: NativeRecordingResult): Promise<Blob> {
  // An empty webPath also falls through to fileUri, which must first be converted to an address
  // the web view can fetch.
  const url = webPath || (fileUri && convertFileSrc(fileUri));
  if (!url) throw new Error('Native Android screen recording did not return a file path.');
  const reply = await fetch(url);
  // fetch resolves on HTTP errors too; without this check the body of a 404 would be returned as
  // the recording.
  if (!reply.ok) throw new Error(`Could not read native Android screen recording (${reply.status}).`);
  return reply.blob();
}
