import { Monitor, Smartphone } from 'lucide-react';
import { Spinner } from '../../kit/Spinner';
import { StatusBadge } from '../../kit/StatusBadge';
import capture from '../capture.module.css';
import { usesNativeScreenRecorder } from './nativeRecorder';
import { previewSizeOf, screenSizeOf } from './previewGeometry';
import { formatRecordingTime } from './RecorderControls';
import type { WorkingOptions } from './recordingOptions';
import styles from './ScreenRecorder.module.css';
import { StreamVideo } from './StreamVideo';
import { isRecording, type ScreenRecorderState } from './screenRecorderState';
import { WebcamOverlay } from './WebcamOverlay';

interface RecorderViewProps {
  state: ScreenRecorderState;
  onChange: (change: Partial<WorkingOptions>) => void;
}

function Placeholder({ options }: { options: WorkingOptions }) {
  // A source that is switched off leaves false in the list, which is skipped when the badges are
  // drawn.
  const chips = [
    options.includeScreen && 'Screen',
    options.includeWebcam && 'Webcam',
    options.includeMicrophone && 'Audio',
  ];
  return (
    <div className={styles.placeholder}>
      <Monitor aria-hidden size={32} />
      <strong>Ready to Record</strong>
      <p>Click the Record button to start screen recording</p>
      <div className={capture.row}>{chips.map((chip) => chip && <StatusBadge key={chip}>{chip}</StatusBadge>)}</div>
    </div>
  );
}

/** The preview, or what stands in its place. */
export function RecorderView({ state, onChange }: RecorderViewProps) {
  const { streams, recordingOptions: options } = state;
  if (!state.isPreviewActive) {
    // The invitation would be out of place beside an error, a save or a recording that is just
    // stopping. The result is then false, which React renders as nothing.
    const isReady = !state.error && !state.save && state.recordingStatus !== 'stopping';
    return isReady && <Placeholder options={options} />;
  }
  // The dot is live only while recording runs, so a pause keeps the REC label but stills the dot.
  const dot = <span className={capture.dot} data-live={state.recordingStatus === 'recording'} />;
  // False outside a recording, which lets the label below fall back to the preview's size.
  const recordingLabel = isRecording(state) && `REC ${formatRecordingTime(state.recordingTime)}`;
  // The system does the capturing here, so this returns before any stream is measured.
  if (usesNativeScreenRecorder()) {
    return (
      <div className={styles.placeholder}>
        <Smartphone aria-hidden size={32} />
        <strong>Android screen recording ready</strong>
        <p>Android will show a system capture prompt when recording starts.</p>
        {recordingLabel && (
          <StatusBadge>
            {dot} {recordingLabel}
          </StatusBadge>
        )}
      </div>
    );
  }
  // The streams may not be there yet; the size is then worked out from null, and the frame holds a
  // waiting line.
  const screen = screenSizeOf(streams?.screen ?? null);
  const { width, height, scale } = previewSizeOf(screen);
  // Needs both the option and a stream, so switching the webcam off hides the overlay even if its
  // stream still runs.
  const webcam = options.includeWebcam && streams?.webcam;
  // A width of 640, a height of 360 and a scale of 0.333 read 'Preview 640x360(33%)'.
  const previewLabel = `Preview ${Math.round(width)}x${Math.round(height)}(${Math.round(scale * 100)}%)${webcam ? ' + Webcam' : ''}`;
  return (
    <div className={styles.preview} style={{ width, aspectRatio: width / height }}>
      {streams?.composite ? (
        <StreamVideo stream={streams.composite} aria-label="Screen preview" />
      ) : (
        <p className={styles.waiting}>
          <Spinner /> Waiting for screen capture...
        </p>
      )}
      {webcam && (
        <WebcamOverlay
          webcamStream={webcam}
          screen={screen}
          options={options}
          isRecording={isRecording(state)}
          onChange={onChange}
        />
      )}
      <StatusBadge className={styles.label}>
        {dot} {recordingLabel || previewLabel}
      </StatusBadge>
    </div>
  );
}
