/*
 * Draws the recorder's buttons and its status line from the state that it is given, and keeps none
 * of its own. One main button changes its meaning with the state, from preview to record to stop,
 * and hands the click to the matching engine method. The engine then changes the state, which
 * comes back through the props. The clock format is shared with the preview, so both show the same
 * time.
 */
import { Camera, Circle, Mic, MicOff, Monitor, Pause, Play, Settings, Square, Volume2, VolumeX } from 'lucide-react';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { Spinner } from '../../kit/Spinner';
import { StatusBadge } from '../../kit/StatusBadge';
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/Tooltip';
import { formatRecorderClock } from '../../shared/clockText';
import capture from '../capture.module.css';
import { usesNativeScreenRecorder } from './nativeRecorder';
import styles from './ScreenRecorder.module.css';
import type { ScreenRecordingEngine } from './ScreenRecordingEngine';
import { isRecording, type ScreenRecorderState } from './screenRecorderState';

/**
 * Pads to five characters so that the text keeps its width through the first minutes: '1:05'
 * becomes '01:05'.
 */
export const formatRecordingTime = (seconds: number) => formatRecorderClock(seconds).padStart(5, '0');

interface RecorderControlsProps {
  engine: ScreenRecordingEngine;
  state: ScreenRecorderState;
  onOpenSettings: () => void;
}

/**
 * The order of the tests decides. Preparing and stopping come first and have no run, which makes
 * the button busy with a spinner. Recording comes before the preview, as a preview that is still
 * active would otherwise offer Record in place of Stop.
 */
function mainAction(engine: ScreenRecordingEngine, state: ScreenRecorderState) {
  if (state.recordingStatus === 'preparing') return { label: 'Preparing...' };
  if (state.recordingStatus === 'stopping') return { label: 'Saving...' };
  // Engine methods are handed over detached, here and for pause and resume, so they must work
  // without being called on the engine.
  if (isRecording(state)) return { label: 'Stop', Icon: Square, run: engine.stopRecording };
  if (state.isPreviewActive)
    return { label: 'Record', title: 'Start Recording', Icon: Circle, run: engine.startRecording };
  return { label: 'Start Preview', title: 'Start Screen Preview', Icon: Monitor, run: engine.startPreview };
}

export function RecorderControls({ engine, state, onOpenSettings }: RecorderControlsProps) {
  // Only the actions with a title get a tooltip; the others disable it. The button also stays busy
  // until the settings are loaded, whatever the action is.
  const { label, title, Icon, run } = mainAction(engine, state);
  // Turns the one side button from Pause to Resume. That button is left out with the native
  // recorder.
  const isPaused = state.recordingStatus === 'paused';
  return (
    <div className={capture.row}>
      {isRecording(state) && !usesNativeScreenRecorder() && (
        <Button variant="outline" onClick={isPaused ? engine.resumeRecording : engine.pauseRecording}>
          {isPaused ? <Play aria-hidden /> : <Pause aria-hidden />}
          {isPaused ? 'Resume' : 'Pause'}
        </Button>
      )}
      <Tooltip disabled={!title}>
        <TooltipTrigger
          render={
            <Button variant={state.isPreviewActive ? 'destructive' : 'default'} busy={!run || !state.settingsLoaded} />
          }
          onClick={run}
        >
          {Icon ? <Icon aria-hidden /> : <Spinner size="sm" />}
          {label}
        </TooltipTrigger>
        <TooltipContent>{title}</TooltipContent>
      </Tooltip>
      <Button variant="outline" onClick={onOpenSettings}>
        <Settings aria-hidden /> Settings
      </Button>
    </div>
  );
}

export function RecorderStatusBar({ state }: { state: ScreenRecorderState }) {
  const { recordingStatus: status, recordingTime } = state;
  // What is really being captured wins over what is chosen; the options stand in while there are
  // no live sources.
  const sources = state.liveSources ?? state.recordingOptions;
  // The icons carry meaning here, so each gets an image role and a name for screen readers, unlike
  // the decorative ones on the buttons.
  const icon = (label: string) => ({ role: 'img', 'aria-label': label, size: 16 });
  return (
    <div className={capture.row}>
      <StatusBadge role="status" className={cx(isRecording(state) && styles.live)}>
        {status.charAt(0).toUpperCase() + status.slice(1)}
      </StatusBadge>
      {isRecording(state) && (
        <>
          <span className={capture.dot} data-live={status === 'recording'} />
          <span role="timer" aria-label="Time recorded" className={styles.time}>
            {formatRecordingTime(recordingTime)}
          </span>
        </>
      )}
      <span className={cx(capture.row, styles.sources)}>
        {sources.includeScreen && <Monitor {...icon('Screen on')} />}
        {sources.includeWebcam && <Camera {...icon('Webcam on')} />}
        {sources.includeMicrophone ? <Mic {...icon('Microphone on')} /> : <MicOff {...icon('Microphone off')} />}
        {sources.includeSystemAudio ? (
          <Volume2 {...icon('System audio on')} />
        ) : (
          <VolumeX {...icon('System audio off')} />
        )}
      </span>
    </div>
  );
}
