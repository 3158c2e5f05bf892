import { PointerActivationConstraints, type Sensors } from '@dnd-kit/dom';
import { KeyboardSensor, PointerSensor } from '@dnd-kit/react';
import { FINGER_REST, FINGER_TREMBLE, isSeen } from './pressToDrag';

export const DRAG_HANDLE = '[data-drag-handle]';
/** Dragging in these selects text or takes a link. */
const CONTROLS = 'input, textarea, select, a[href]';

/** How far a mouse moves before a press is no click. Where pixels are values, a few of them can be days. */
const MOUSE_WAY = { thing: 8, value: 3 };

const begins = ({ pointerType }: PointerEvent, rest: number, way: number) => [
  pointerType === 'touch'
    ? new PointerActivationConstraints.Delay({ value: rest, tolerance: FINGER_TREMBLE })
    : new PointerActivationConstraints.Distance({ value: way }),
];
const isOnHandle = ({ target }: Event) => target instanceof Element && target.closest(DRAG_HANDLE) !== null;
const isHidden = ({ target, pointerType }: PointerEvent) =>
  pointerType === 'touch' && target instanceof Element && !isSeen(target);

/** For what is dragged by its handle. */
export const HANDLE_SENSORS: Sensors = [
  PointerSensor.configure({
    activationConstraints: (event) => begins(event, FINGER_REST.handle, MOUSE_WAY.thing),
    preventActivation: isHidden,
  }),
  KeyboardSensor,
];

const takenAnywhere = (way: number): Sensors => [
  PointerSensor.configure({
    activatorElements: ({ element }) => [element],
    activationConstraints: (event) => begins(event, isOnHandle(event) ? FINGER_REST.handle : FINGER_REST.anywhere, way),
    preventActivation: (event) =>
      isHidden(event) || !(event.target instanceof Element) || event.target.closest(CONTROLS) !== null,
  }),
  KeyboardSensor.configure({ preventActivation: (event) => !isOnHandle(event) }),
];

export const SENSORS = {
  handle: HANDLE_SENSORS,
  /** An entry that a pointer can take anywhere. */
  entry: takenAnywhere(MOUSE_WAY.thing),
  /** The same where its place is a value. */
  bar: takenAnywhere(MOUSE_WAY.value),
};
