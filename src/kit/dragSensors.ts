import { PointerActivationConstraints, type Sensors } from '@dnd-kit/dom';
import { KeyboardSensor, PointerSensor } from '@dnd-kit/react';
import { FINGER_REST, FINGER_TREMBLE, isSeen, MOUSE_WAY } from './pressToDrag';

export const DRAG_HANDLE = '[data-drag-handle]';
/** Dragging in these selects text or takes a link. */
const CONTROLS = 'input, textarea, select, a[href]';

/** What is pulled to change a length. Nobody clicks there, so a mouse drags as soon as it moves. */
const EDGE = '[data-drag-edge]';

const begins = ({ pointerType, target }: PointerEvent, rest: number) => [
  pointerType === 'touch'
    ? new PointerActivationConstraints.Delay({ value: rest, tolerance: FINGER_TREMBLE })
    : new PointerActivationConstraints.Distance({
        value: target instanceof Element && target.matches(EDGE) ? 0 : MOUSE_WAY,
      }),
];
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

/** For entries that a pointer can take anywhere. */
export const ENTRY_SENSORS: Sensors = [
  PointerSensor.configure({
    activatorElements: ({ element }) => [element],
    activationConstraints: (event) => begins(event, isOnHandle(event) ? FINGER_REST.handle : FINGER_REST.anywhere),
    preventActivation: (event) =>
      isHidden(event) || !(event.target instanceof Element) || event.target.closest(CONTROLS) !== null,
  }),
  KeyboardSensor.configure({ preventActivation: (event) => !isOnHandle(event) }),
];
