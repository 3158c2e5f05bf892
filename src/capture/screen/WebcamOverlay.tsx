/*
 * Shows the camera over the preview and turns drags, resizes and arrow keys into changes of the
 * recording options. Position is kept in percent of the preview, size in pixels of the recorded
 * screen. `measure` converts both to preview pixels, `shift` applies a movement there and converts
 * back, and `onChange` hands the result to the owner, whose new options come back as props. Look
 * settings stay inside the component.
 */
import { FlipHorizontal, Move, Settings } from 'lucide-react';
import { type KeyboardEvent, type PointerEvent, useCallback, useRef, useState } from 'react';
import { Button } from '../../kit/Button';
import { Checkbox } from '../../kit/Checkbox';
import { cx } from '../../kit/cx';
import { dragHandle, followPress } from '../../kit/hand/pressToDrag';
import { Popover, usePopover } from '../../kit/Popover';
import { SelectField } from '../../kit/Select';
import { Slider } from '../../kit/Slider';
import capture from '../capture.module.css';
import {
  type Point,
  placeOverlay,
  RESIZE_HANDLES,
  type ResizeHandle,
  resizeOverlay,
  type Size,
} from './previewGeometry';
import type { WorkingOptions } from './recordingOptions';
import { StreamVideo } from './StreamVideo';
import styles from './WebcamOverlay.module.css';

/**
 * In pixels of the preview, as `placeOverlay` is called with preview measures.
 */
const SNAP_DISTANCE = 5;
/**
 * One key press moves the overlay by 10 preview pixels, which is more of the recorded screen the
 * smaller the preview is.
 */
const KEY_STEPS: Record<string, Point> = {
  ArrowLeft: { x: -10, y: 0 },
  ArrowRight: { x: 10, y: 0 },
  ArrowUp: { x: 0, y: -10 },
  ArrowDown: { x: 0, y: 10 },
};
const BORDER_STYLES = [
  { value: 'rounded', label: 'Rounded' },
  { value: 'square', label: 'Square' },
  { value: 'circle', label: 'Circle' },
] as const;

/** How the overlay looks on screen; the recording always draws a plain rectangle. */
interface Look {
  borderStyle: (typeof BORDER_STYLES)[number]['value'];
  /**
   * In pixels, and used by the `rounded` style only; it is kept while another style is chosen.
   */
  radius: number;
  isMirrored: boolean;
  snaps: boolean;
}

function LookFields({ look, onChange }: { look: Look; onChange: (change: Partial<Look>) => void }) {
  return (
    <>
      <label htmlFor="webcam-border-style">Border Style</label>
      <SelectField
        id="webcam-border-style"
        options={BORDER_STYLES}
        value={look.borderStyle}
        onValueChange={(borderStyle) => onChange({ borderStyle })}
      />
      {look.borderStyle === 'rounded' && (
        <>
          <span>Border Radius: {look.radius}px</span>
          <Slider
            aria-label="Border Radius"
            min={0}
            max={20}
            value={[look.radius]}
            onValueChange={([radius = 0]) => onChange({ radius })}
          />
        </>
      )}
      <label className={capture.row} htmlFor="webcam-snap">
        <Checkbox id="webcam-snap" checked={look.snaps} onCheckedChange={(snaps) => onChange({ snaps })} /> Snap to Grid
      </label>
    </>
  );
}

interface WebcamOverlayProps {
  webcamStream: MediaStream;
  /**
   * The pixel size that `webcamSize` refers to, and the base for the overlay's width and height in
   * percent.
   */
  screen: Size;
  options: Pick<WorkingOptions, 'webcamPosition' | 'webcamSize'>;
  isRecording: boolean;
  onChange: (change: Partial<WorkingOptions>) => void;
}

type Grip = ResizeHandle | 'move';

/** The camera over the preview, to drag and resize by pointer or arrow keys. It is laid out in percent of the preview. */
export function WebcamOverlay({ webcamStream, screen, options, isRecording, onChange }: WebcamOverlayProps) {
  const box = useRef<HTMLDivElement>(null);
  // Needs a stable identity: with a new function on each render, React would detach and attach the
  // element again, and `dragHandle` would be set up anew even during a drag.
  const setBox = useCallback((element: HTMLDivElement | null) => {
    box.current = element;
    return dragHandle(element);
  }, []);
  const panel = usePopover();
  // Local state, so these choices are gone when the overlay unmounts.
  const [look, setLook] = useState<Look>({ borderStyle: 'rounded', radius: 8, isMirrored: false, snaps: true });
  // The grip being dragged, or null. It drives the grid, the CSS class and the measures, not the
  // movement itself.
  const [gesture, setGesture] = useState<Grip | null>(null);
  const changeLook = (change: Partial<Look>) => setLook({ ...look, ...change });

  const { webcamPosition: place, webcamSize } = options;
  // Converts options into preview pixels. With a 1920 pixel wide screen in a 960 pixel wide
  // preview the scale is 0.5: a 320 by 240 camera measures 160 by 120, and a position of 50
  // percent puts its left edge at 480.
  const measure = ({ webcamPosition, webcamSize }: typeof options) => {
    // The overlay's parent element has to be the preview box, since it is what gets measured.
    // Before the overlay is mounted, the screen's own size stands in, which makes the scale 1.
    const preview = box.current?.parentElement?.getBoundingClientRect() ?? screen;
    const scale = preview.width / screen.width;
    const corner = { x: (webcamPosition.x / 100) * preview.width, y: (webcamPosition.y / 100) * preview.height };
    return { preview, scale, corner, size: { width: webcamSize.width * scale, height: webcamSize.height * scale } };
  };
  // Applies a movement to the options the gesture began with. `by` is the whole distance from that
  // start in preview pixels, not the step since the last event.
  const shift = (grip: Grip, start: typeof options, by: Point) => {
    const { preview, scale, corner, size } = measure(start);
    // Sizes are stored in screen pixels, so the distance is divided by the scale: 50 pixels in a
    // preview at half size are 100 on the screen. Just the horizontal distance is passed on.
    if (grip !== 'move') return onChange({ webcamSize: resizeOverlay(start.webcamSize, grip, by.x / scale) });
    const { x, y } = placeOverlay(
      { x: corner.x + by.x, y: corner.y + by.y },
      size,
      preview,
      look.snaps ? SNAP_DISTANCE : 0,
    );
    // Back to percent, so the overlay keeps its place when the preview changes size: 480 of 960
    // pixels is stored as 50.
    onChange({ webcamPosition: { x: (x / preview.width) * 100, y: (y / preview.height) * 100 } });
  };
  const gripProps = (grip: Grip) => ({
    onPointerDown: ({ nativeEvent, clientX, clientY }: PointerEvent) =>
      followPress(nativeEvent, {
        // The handlers below close over the options and pointer position from the moment of the
        // press, although each movement renders the component again with new options.
        onDrag() {
          setGesture(grip);
          return {
            // Measured from the press each time: pressed at 100, events at 130 and 150 give 30 and
            // then 50. Snapping and rounding therefore do not add up along the way.
            follow: (event) => shift(grip, options, { x: event.clientX - clientX, y: event.clientY - clientY }),
            end(dropped) {
              setGesture(null);
              // A gesture that ends without a drop is undone, by putting back the place and size
              // from its start.
              if (!dropped) onChange({ webcamPosition: place, webcamSize });
            },
          };
        },
      }),
    onKeyDown(event: KeyboardEvent) {
      const step = KEY_STEPS[event.key];
      // Other keys keep their normal effect, so Tab still moves the focus and Enter still presses
      // a button.
      if (!step) return;
      // Keeps the arrow keys from scrolling the page while they move the overlay.
      event.preventDefault();
      // Unlike a drag, each key press starts from the latest options, so repeated presses add up.
      shift(grip, options, step);
    },
  });

  // Measured just while a gesture runs. The label gives preview pixels, so the 320 by 240 camera
  // in a half-size preview reads 160 × 120.
  const shown = gesture && measure(options);
  const isDragging = gesture === 'move';
  return (
    <>
      {isDragging && look.snaps && <div className={styles.grid} />}
      <div
        ref={setBox}
        className={cx(
          'webcam-overlay webcam-overlay-professional',
          styles.overlay,
          gesture && (isDragging ? 'dragging' : 'resizing'),
        )}
        style={{
          left: `${place.x}%`,
          top: `${place.y}%`,
          width: `${(webcamSize.width / screen.width) * 100}%`,
          height: `${(webcamSize.height / screen.height) * 100}%`,
          borderRadius: { rounded: look.radius, circle: '50%', square: 0 }[look.borderStyle],
        }}
      >
        <StreamVideo
          className="webcam-video"
          stream={webcamStream}
          data-mirrored={look.isMirrored}
          {...gripProps('move')}
        />
        {isRecording ? (
          <span className={cx(capture.dot, styles.recording)} data-live="true" />
        ) : (
          <>
            <div className={styles.controls}>
              <button
                type="button"
                aria-label="Flip horizontally"
                title="Flip horizontally"
                onClick={() => changeLook({ isMirrored: !look.isMirrored })}
              >
                <FlipHorizontal aria-hidden />
              </button>
              <button type="button" aria-label="Webcam settings" title="Settings" {...panel.trigger}>
                <Settings aria-hidden />
              </button>
              <button type="button" aria-label="Drag to move" title="Drag to move" {...gripProps('move')}>
                <Move aria-hidden />
              </button>
            </div>
            {RESIZE_HANDLES.map((handle) => (
              <button
                key={handle}
                type="button"
                className={styles.handle}
                data-handle={handle}
                style={{ cursor: `${handle}-resize` }}
                aria-label={`Resize ${handle}`}
                {...gripProps(handle)}
              />
            ))}
          </>
        )}
        {shown && (
          <div className={styles.measures}>
            <span>{Math.round(shown.corner.x)}px</span>
            <span>{Math.round(shown.corner.y)}px</span>
            <span>
              {Math.round(shown.size.width)} × {Math.round(shown.size.height)}
            </span>
          </div>
        )}
      </div>
      {panel.isOpen && (
        <Popover label="Webcam settings" width={220} {...panel.popover}>
          <div id="webcam-settings-panel" className={cx(capture.stack, styles.panel)}>
            <LookFields look={look} onChange={changeLook} />
            <Button variant="outline" size="sm" onClick={() => panel.popover.onClose()}>
              Close
            </Button>
          </div>
        </Popover>
      )}
    </>
  );
}
