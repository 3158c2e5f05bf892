/*
 * Lets the user choose what a screen recording contains and how it is encoded, and offers export,
 * import and reset of those choices. The panel holds no copy of the options: each control shows
 * the value from the props and reports a partial change, which the owner merges and passes down
 * again. The source, quality, format and size controls are drawn from the tables at the top.
 * Testing the system audio and managing the settings are left to a set of actions that share the
 * same onChange.
 */
import { type ReactNode, useId } from 'react';
import { useNotification } from '../../core/notices/NotificationProvider';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { DialogDescription, DialogHeader, DialogTitle } from '../../kit/Dialog';
import { FileButton } from '../../kit/FileButton';
import { Slider } from '../../kit/Slider';
import { Switch } from '../../kit/Switch';
import capture from '../capture.module.css';
import styles from './RecordingSettingsPanel.module.css';
import type { WorkingOptions } from './recordingOptions';
import { createSettingsActions } from './settingsActions';

/**
 * Each key is the name of a boolean option, so one loop can both read the option and report its
 * change. The literal types from 'as const' are what let the key index the options.
 */
const SOURCES = [
  { key: 'includeScreen', title: 'Screen Recording', text: 'Capture your screen content', label: 'Include screen' },
  { key: 'includeWebcam', title: 'Webcam Overlay', text: 'Add your camera feed', label: 'Include webcam' },
  { key: 'includeMicrophone', title: 'Microphone', text: 'Record your voice', label: 'Include microphone' },
  { key: 'includeSystemAudio', title: 'System Audio', text: 'Include computer sounds', label: 'Include system audio' },
] as const;
/**
 * Only the value is stored. The rates are plain text for the reader, so changing them here does
 * not change how anything is encoded.
 */
const QUALITIES = [
  { value: 'low', label: 'Low', text: '1 Mbps' },
  { value: 'medium', label: 'Medium', text: '2.5 Mbps' },
  { value: 'high', label: 'High', text: '5 Mbps' },
] as const;
/**
 * 'If supported' is meant literally: the choice of recorder type falls back to WebM when the
 * platform cannot record MP4.
 */
const FORMATS = [
  { value: 'webm', label: 'WebM', text: 'Best compatibility' },
  { value: 'mp4', label: 'MP4', text: 'If supported' },
] as const;
/**
 * The limits serve both the slider and the captions beneath it. Both ends have the shape 4:3 (100
 * by 75 and 400 by 300), but each side is set by itself, so the overlay can take other shapes in
 * between.
 */
const DIMENSIONS = [
  { key: 'width', label: 'Width', min: 100, max: 400 },
  { key: 'height', label: 'Height', min: 75, max: 300 },
] as const;

function Card({ title, text, children }: { title: string; text: string; children: ReactNode }) {
  return (
    <section className={cx(capture.stack, styles.card)}>
      <div>
        <h3>{title}</h3>
        <p className={capture.muted}>{text}</p>
      </div>
      {children}
    </section>
  );
}

/**
 * Value ties the three together: the chosen value and the one reported back must be among the
 * types that the choices offer, so a quality cannot be passed where a format belongs.
 */
interface ChoicesProps<Value> {
  title: string;
  choices: readonly { value: Value; label: string; text: string }[];
  chosen: Value;
  onChoose: (value: Value) => void;
}

function Choices<Value extends string>({ title, choices, chosen, onChoose }: ChoicesProps<Value>) {
  // Radio buttons with one name exclude each other. Two of these groups are on the panel at once,
  // so each needs its own name, or picking a format would clear the quality.
  const name = useId();
  // The title also ends up in each button's accessible name, in lower case: 'Low' under 'Recording
  // Quality' is read as 'Select Low recording quality'.
  return (
    <fieldset className={styles.choices}>
      <legend>{title}</legend>
      {choices.map(({ value, label, text }) => (
        <label key={value}>
          <input
            type="radio"
            name={name}
            aria-label={`Select ${label} ${title.toLowerCase()}`}
            checked={value === chosen}
            onChange={() => onChoose(value)}
          />
          <strong>{label}</strong>
          <small className={capture.muted}>{text}</small>
        </label>
      ))}
    </fieldset>
  );
}

/**
 * Appears only while system audio is switched on. The text explains why a recording may still lack
 * sound, and the button lets the user find out before recording.
 */
function SystemAudioTest({ onTest }: { onTest: () => void }) {
  return (
    <div className={cx(capture.card, styles.limits)}>
      <strong>System Audio Limitations</strong>
      <p>Due to browser security restrictions, system audio capture has limitations:</p>
      <ul>
        <li>
          <b>Tab sharing:</b> Only captures audio from the selected tab
        </li>
        <li>
          <b>Window sharing:</b> May not capture all system sounds
        </li>
        <li>
          <b>Screen sharing:</b> Often doesn't capture system audio
        </li>
      </ul>
      <p>
        <b>Tip:</b> For best results, share a specific browser tab that's playing audio content.
      </p>
      <Button variant="outline" size="sm" onClick={onTest}>
        Test System Audio
      </Button>
    </div>
  );
}

interface RecordingSettingsPanelProps {
  options: WorkingOptions;
  /**
   * While this is false the source switches are disabled, so that a click is not made against
   * options that are still to be replaced by the loaded ones.
   */
  isLoaded: boolean;
  /**
   * Takes only the fields that change. The merge is shallow as far as this panel is concerned, so
   * a nested value such as webcamSize must be passed whole.
   */
  onChange: (change: Partial<WorkingOptions>) => void;
}

export function RecordingSettingsPanel({ options, isLoaded, onChange }: RecordingSettingsPanelProps) {
  // The actions are made anew on each render, so they use the current onChange. The hook inside
  // the call still runs every time, as React requires.
  const actions = createSettingsActions(useNotification().showNotification, onChange);
  // A slider moves one side, so the other is copied from here: with 200 by 150, dragging the width
  // to 240 reports { width: 240, height: 150 }. The label rounds for display only, while the
  // slider gets the exact value.
  const { webcamSize } = options;
  return (
    <>
      <DialogHeader>
        <DialogTitle>Recording Settings</DialogTitle>
        <DialogDescription>Configure your screen recording preferences and options.</DialogDescription>
      </DialogHeader>
      <Card title="Input Sources" text="Select what to include in your recording">
        {SOURCES.map(({ key, title, text, label }) => (
          <div key={key} className={styles.line}>
            <div>
              <strong>{title}</strong>
              <p className={capture.muted}>{text}</p>
            </div>
            <Switch
              aria-label={label}
              checked={options[key]}
              disabled={!isLoaded}
              onCheckedChange={(checked) => onChange({ [key]: checked })}
            />
          </div>
        ))}
        {options.includeSystemAudio && <SystemAudioTest onTest={actions.testSystemAudio} />}
      </Card>
      <Card title="Quality & Format" text="Optimize recording output">
        <Choices
          title="Recording Quality"
          choices={QUALITIES}
          chosen={options.quality}
          onChoose={(quality) => onChange({ quality })}
        />
        <Choices
          title="Output Format"
          choices={FORMATS}
          chosen={options.format}
          onChoose={(format) => onChange({ format })}
        />
      </Card>
      {options.includeWebcam && (
        <Card title="Webcam Configuration" text="Adjust webcam overlay size and appearance">
          {DIMENSIONS.map(({ key, label, min, max }) => (
            <div key={key}>
              <span>
                {label}: {Math.round(webcamSize[key])}px
              </span>
              <Slider
                aria-label={label}
                min={min}
                max={max}
                step={10}
                value={[webcamSize[key]]}
                onValueChange={([size = min]) => onChange({ webcamSize: { ...webcamSize, [key]: size } })}
              />
              <small className={cx(styles.line, capture.muted)}>
                <span>{min}px</span>
                <span>{max}px</span>
              </small>
            </div>
          ))}
        </Card>
      )}
      <Card title="Settings Management" text="Backup, restore, or reset your preferences">
        <div className={capture.row}>
          <Button variant="outline" size="sm" onClick={actions.exportSettings}>
            Export Settings
          </Button>
          <FileButton accept=".json" onFile={actions.importSettings}>
            Import Settings
          </FileButton>
          <Button variant="outline" size="sm" onClick={actions.reset}>
            Reset to Defaults
          </Button>
        </div>
        <p className={cx(capture.row, capture.muted)}>
          {!isLoaded && <span className={capture.dot} data-live="true" />}
          {isLoaded ? 'Settings loaded and auto-saved' : 'Loading settings...'}
        </p>
      </Card>
    </>
  );
}
