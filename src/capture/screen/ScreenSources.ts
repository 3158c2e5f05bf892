/*
 * Obtains the screen, camera and microphone and turns them into one stream for preview and
 * recording. `acquireMediaStreams` can be called again on the same object: it keeps what it holds,
 * asks for what is missing and builds a new mix. Options are read through a function, so muting
 * and mixing see the current choice. `release` is final, and a request still waiting for
 * permission then stops its stream as soon as it arrives.
 */
import { insecureAddressReason } from '../../platform/secureContext';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { MICROPHONE_SETTINGS, stopTracks } from '../recordings/recorderRules';
import { composeWebcamOverlay } from './composeWebcamOverlay';
import type { WorkingOptions } from './recordingOptions';

async function acquireScreen(withAudio: boolean): Promise<MediaStream> {
  try {
    if (!navigator.mediaDevices?.getDisplayMedia) {
      throw new Error(
        'Screen recording is not available through this browser. Use the Android app for native screen recording.',
      );
    }
    // Asks the browser not to play the captured sound locally, where the microphone could pick it
    // up again, and to leave it free of echo processing.
    const sound = { suppressLocalAudioPlayback: true, echoCancellation: false };
    // `ideal` values are wishes: a smaller screen or a slower source is accepted instead of being
    // refused.
    const video = { width: { ideal: 1920 }, height: { ideal: 1080 }, frameRate: { ideal: 30 } };
    return await navigator.mediaDevices.getDisplayMedia({ video, audio: withAudio && sound });
  } catch (error) {
    // Browsers also use this error name when the user closes the picker without choosing.
    const isDenied = error instanceof Error && error.name === 'NotAllowedError';
    throw new Error(
      isDenied
        ? 'Screen sharing permission was denied.'
        : `Failed to access screen: ${errorText(error, 'Unknown error')}`,
    );
  }
}

async function acquireDevice(name: string, constraints: MediaStreamConstraints): Promise<MediaStream> {
  try {
    return await navigator.mediaDevices.getUserMedia(constraints);
  } catch (cause) {
    throw new Error(`Failed to access ${name}. Please check permissions.`, { cause });
  }
}

export const acquireMicrophone = () => acquireDevice('microphone', { audio: MICROPHONE_SETTINGS });
const acquireWebcam = () =>
  acquireDevice('webcam', { video: { width: { ideal: 640 }, height: { ideal: 480 }, frameRate: { ideal: 30 } } });

/** The screen, the camera and the microphone, and the one stream that is made of them. */
export class ScreenSources {
  screen: MediaStream | null = null;
  webcam: MediaStream | null = null;
  microphone: MediaStream | null = null;
  composite: MediaStream | null = null;
  /**
   * Ends the running picture and sound mixes. The list is emptied with `splice(0)` as it is used,
   * so no mix is stopped twice.
   */
  private stopMixing: (() => void)[] = [];
  private isReleased = false;

  constructor(
    private readonly options: () => WorkingOptions,
    private readonly onScreenEnded: () => void,
  ) {}

  /** Asks for what the options want and is not held yet, lets go of what they no longer want, and mixes anew. */
  async acquireMediaStreams(): Promise<MediaStream> {
    const { includeScreen, includeWebcam, includeMicrophone, includeSystemAudio } = this.options();
    // The camera is only drawn onto the screen, and the system's sound comes with it.
    if (!includeScreen && !includeMicrophone) {
      throw new Error('There is nothing to record. Turn on the screen or the microphone in the settings.');
    }
    const insecure = insecureAddressReason();
    if (insecure) throw new Error(insecure);
    // Brings one source in line with the options. A wanted stream that is already held is kept, so
    // starting to record after a preview brings no second prompt.
    const hold = async (
      source: 'screen' | 'webcam' | 'microphone',
      isWanted: boolean,
      acquire: () => Promise<MediaStream>,
    ) => {
      if (isWanted) this[source] ??= await acquire();
      // Reached after the wait for permission. If `release` ran meanwhile, the stream that has
      // just arrived is stopped below, or the device would stay on.
      if (isWanted && !this.isReleased) return;
      stopTracks(this[source]);
      this[source] = null;
    };
    // The requests start together, and `allSettled` waits for each answer. When one is refused,
    // the others are settled and held in their fields, where `release` finds them.
    const results = await Promise.allSettled([
      hold('screen', includeScreen, () => acquireScreen(includeSystemAudio)),
      hold('webcam', includeWebcam, acquireWebcam),
      hold('microphone', includeMicrophone, acquireMicrophone),
    ]);
    // With several refusals the first in the order screen, webcam, microphone is reported.
    for (const result of results) if (result.status === 'rejected') throw result.reason;
    if (this.isReleased) throw new Error('Screen sharing was cancelled');
    // Adding the same listener again on a later call has no effect. Stopping a track from code
    // does not fire `ended`, so `release` does not call this.
    this.screen?.getVideoTracks()[0]?.addEventListener('ended', this.onScreenEnded);
    this.applyMuting();
    // Ends the previous mix before a new one is built; the held sources themselves keep running.
    for (const stop of this.stopMixing.splice(0)) stop();
    this.composite = new MediaStream([...this.mixPicture(), ...this.mixSound()]);
    return this.composite;
  }

  /** A sound source that is switched off is silent at once, also in a running recording. */
  applyMuting(): void {
    const { includeMicrophone, includeSystemAudio } = this.options();
    // A disabled track delivers silence but stays in place, so the mix and the recorder need no
    // restart.
    for (const track of this.microphone?.getAudioTracks() ?? []) track.enabled = includeMicrophone;
    for (const track of this.screen?.getAudioTracks() ?? []) track.enabled = includeSystemAudio;
  }

  /** What goes into the recording now, which can be less than the options ask for. */
  describe() {
    // A track that is muted by its switch or has ended does not count as heard.
    const isHeard = (stream: MediaStream | null) =>
      stream?.getAudioTracks().some((track) => track.enabled && track.readyState === 'live') ?? false;
    return {
      includeScreen: this.screen !== null,
      includeWebcam: this.screen !== null && this.webcam !== null && this.options().includeWebcam,
      includeMicrophone: isHeard(this.microphone),
      includeSystemAudio: isHeard(this.screen),
    };
  }

  release(): void {
    this.isReleased = true;
    for (const stop of this.stopMixing.splice(0)) stop();
    for (const stream of [this.screen, this.webcam, this.microphone]) stopTracks(stream);
  }

  private mixPicture(): MediaStreamTrack[] {
    // With the screen alone its own track is used directly. Without a screen there is no picture,
    // and the recording holds sound only.
    if (!this.screen || !this.webcam) return this.screen?.getVideoTracks() ?? [];
    // Receives the function, not a copy of the options, so it can read later changes of the
    // overlay's place and size.
    const { stream, stop } = composeWebcamOverlay(this.screen, this.webcam, this.options);
    this.stopMixing.push(stop);
    return stream.getVideoTracks();
  }

  /** A media recorder takes only one sound track. */
  private mixSound(): MediaStreamTrack[] {
    const tracks = [this.screen, this.microphone].flatMap((stream) => stream?.getAudioTracks()[0] ?? []);
    // A single track, or none, needs no mixing and no audio context.
    if (tracks.length < 2) return tracks;
    const context = new AudioContext();
    const mixed = context.createMediaStreamDestination();
    for (const track of tracks) context.createMediaStreamSource(new MediaStream([track])).connect(mixed);
    this.stopMixing.push(
      () =>
        void context
          .close()
          .catch((error: unknown) => logger.warn('[useScreenRecording] Could not close the mixer:', error)),
    );
    return mixed.stream.getAudioTracks();
  }
}
