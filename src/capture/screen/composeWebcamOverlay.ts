import { stopTracks } from '../recordings/recorderRules';
import { screenSizeOf } from './previewGeometry';
import type { WorkingOptions } from './recordingOptions';

const FRAMES_PER_SECOND = 30;

/** Ticks from a worker: a hidden tab gets no animation frames, and its own timers fire once a second at most. */
function tickInBackground(onTick: () => void): () => void {
  const script = `setInterval(() => postMessage(0), ${1000 / FRAMES_PER_SECOND})`;
  const address = URL.createObjectURL(new Blob([script], { type: 'text/javascript' }));
  const worker = new Worker(address);
  let restsUntil = 0;
  worker.onmessage = () => {
    const startedAt = performance.now();
    if (startedAt < restsUntil) return;
    onTick();
    // A slow machine drops frames and keeps half of its time for the buttons.
    restsUntil = 2 * performance.now() - startedAt + 1;
  };
  return () => {
    worker.terminate();
    URL.revokeObjectURL(address);
  };
}

function play(stream: MediaStream): HTMLVideoElement {
  const video = Object.assign(document.createElement('video'), { srcObject: stream, muted: true, playsInline: true });
  // Playing is interrupted when the preview ends at once; a video that does not play is simply not drawn.
  video.play().catch(() => {});
  return video;
}

/** The screen with the camera drawn onto it, at the place and size that the options say at each frame. */
export function composeWebcamOverlay(screen: MediaStream, webcam: MediaStream, options: () => WorkingOptions) {
  const canvas = Object.assign(document.createElement('canvas'), screenSizeOf(screen));
  const context = canvas.getContext('2d', { alpha: false });
  if (!context) throw new Error('The camera cannot be drawn onto the screen in this browser.');
  const [screenVideo, webcamVideo] = [play(screen), play(webcam)];
  const shadowColor =
    getComputedStyle(document.documentElement).getPropertyValue('--canvas-shadow-color') || 'rgba(0, 0, 0, 0.5)';
  const hasFrame = (video: HTMLVideoElement) => video.readyState >= video.HAVE_CURRENT_DATA;

  const stopTicking = tickInBackground(() => {
    if (hasFrame(screenVideo)) context.drawImage(screenVideo, 0, 0, canvas.width, canvas.height);
    const { includeWebcam, webcamPosition: place, webcamSize: size } = options();
    if (!includeWebcam || !hasFrame(webcamVideo)) return;
    Object.assign(context, { shadowColor, shadowBlur: 10 });
    context.drawImage(
      webcamVideo,
      (place.x / 100) * canvas.width,
      (place.y / 100) * canvas.height,
      size.width,
      size.height,
    );
    context.shadowBlur = 0;
  });
  const stream = canvas.captureStream(FRAMES_PER_SECOND);
  return {
    stream,
    stop() {
      stopTicking();
      stopTracks(stream);
      screenVideo.srcObject = null;
      webcamVideo.srcObject = null;
    },
  };
}
