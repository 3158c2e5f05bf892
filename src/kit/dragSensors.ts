import { PointerActivationConstraints, type Sensors } from '@dnd-kit/dom';
import { KeyboardSensor, PointerSensor } from '@dnd-kit/react';

export const DRAG_HANDLE = '[data-drag-handle]';
/** Dragging in these selects text or takes a link. */
const CONTROLS = 'input, textarea, select, a[href]';

interface SensorOptions {
  /** Pixels that a mouse must move before a press becomes a drag. */
  distance: number;
  /** Where on an item a drag can begin. */
  from: 'handle' | 'anywhere';
}

/** A finger must rest for a moment before it drags, so that it can still scroll. */
export const createDragSensors = ({ distance, from }: SensorOptions): Sensors => [
  PointerSensor.configure({
    activatorElements: (source) => [source.element],
    activationConstraints: ({ pointerType }) => [
      pointerType === 'touch'
        ? new PointerActivationConstraints.Delay({ value: 180, tolerance: 8 })
        : new PointerActivationConstraints.Distance({ value: distance }),
    ],
    preventActivation: ({ target }) =>
      !(target instanceof Element) ||
      (from === 'handle' ? !target.closest(DRAG_HANDLE) : target.closest(CONTROLS) !== null),
  }),
  KeyboardSensor.configure({
    preventActivation: ({ target }) => !(target instanceof Element && target.matches(DRAG_HANDLE)),
  }),
];

const ROW_SENSORS: Sensors = [
  PointerSensor.configure({ activationConstraints: () => [new PointerActivationConstraints.Distance({ value: 8 })] }),
  KeyboardSensor,
];

/** The sensors of table rows, gallery cards and list lines, which are dragged by their handles. */
export const useRowDragSensors = () => ({ sensors: ROW_SENSORS });
