import { type Draggable, PointerActivationConstraints, type Sensors } from '@dnd-kit/dom';
import { KeyboardSensor, PointerSensor } from '@dnd-kit/react';
import { FINGER_REST, FINGER_TREMBLE, isSeen, SLIP } from './pressToDrag';

export const DRAG_HANDLE = '[data-drag-handle]';
/** Dragging in these selects text or takes a link. */
const CONTROLS = 'input, textarea, select, a[href]';

/** In pixels: how far a mouse pulls before it drags what has its place by a value. A few of them can be days. */
export const VALUE_WAY = 3;

const { Delay, Distance } = PointerActivationConstraints;

/** Drags as soon as the press is too long for a slip, if the mouse has gone that far by then, and else once it has. */
class SlowPull extends Distance {
  private end = 0;
  private timer?: ReturnType<typeof setTimeout>;

  override onEvent(event: PointerEvent) {
    if (event.type === 'pointerdown') this.end = event.timeStamp + SLIP.ms;
    clearTimeout(this.timer);
    const wait = event.type === 'pointermove' ? this.end - event.timeStamp : 0;
    if (wait > 0) this.timer = setTimeout(() => super.onEvent(event), wait);
    else super.onEvent(event);
  }

  override abort() {
    clearTimeout(this.timer);
    super.abort();
  }
}

const begins = ({ pointerType }: PointerEvent, rest: number) =>
  pointerType === 'touch'
    ? [new Delay({ value: rest, tolerance: FINGER_TREMBLE })]
    : [new Distance({ value: SLIP.pixels })];
const isOnHandle = ({ target }: Event) => target instanceof Element && target.closest(DRAG_HANDLE) !== null;
const isHidden = ({ target, pointerType }: PointerEvent) =>
  pointerType === 'touch' && target instanceof Element && !isSeen(target);

/** For what is dragged by its handle. */
export const HANDLE_SENSORS: Sensors = [
  PointerSensor.configure({
    activationConstraints: (event) => begins(event, FINGER_REST.handle),
    preventActivation: isHidden,
  }),
  KeyboardSensor,
];

const takenAnywhere = (isValue: boolean): Sensors => [
  PointerSensor.configure({
    activatorElements: ({ element }) => [element],
    activationConstraints: (event) => [
      ...begins(event, isOnHandle(event) ? FINGER_REST.handle : FINGER_REST.anywhere),
      ...(isValue && event.pointerType !== 'touch' ? [new SlowPull({ value: VALUE_WAY })] : []),
    ],
    preventActivation: (event) =>
      isHidden(event) || !(event.target instanceof Element) || event.target.closest(CONTROLS) !== null,
  }),
  KeyboardSensor.configure({ preventActivation: (event) => !isOnHandle(event) }),
];

export const SENSORS = {
  handle: HANDLE_SENSORS,
  /** An entry that a pointer can take anywhere. */
  entry: takenAnywhere(false),
  /** The same where its place is a value. */
  bar: takenAnywhere(true),
};

/**
 * One draggable stands for all items of an area, as a thousand of them would be slow. What was pressed is dragged, wherever a
 * quick pointer is by the time when that begins.
 */
export function dragPressed(draggable: Draggable, area: Element, item: string, handle: string): () => void {
  const take = ({ target }: Event) => {
    const pressed = target instanceof Element ? target.closest(item) : null;
    if (!pressed || draggable.isDragSource) return;
    draggable.element = pressed;
    draggable.handle = pressed.querySelector(handle) ?? pressed;
  };
  for (const type of ['pointerdown', 'keydown']) area.addEventListener(type, take, true);
  return () => {
    for (const type of ['pointerdown', 'keydown']) area.removeEventListener(type, take, true);
  };
}
