import { Popover as Primitive } from '@base-ui/react/popover';
import type { ComponentProps } from 'react';
import { cx } from './cx';
import { withLook } from './dress';
import panel from './Popover.module.css';
import styles from './popup.module.css';

export const Popover = Primitive.Root;
export const PopoverTrigger = Primitive.Trigger;
export const PopoverClose = Primitive.Close;
export const PopoverTitle = Primitive.Title;

type Place = Pick<
  ComponentProps<typeof Primitive.Positioner>,
  'align' | 'alignOffset' | 'anchor' | 'collisionPadding' | 'side' | 'sideOffset'
>;

export function PopoverContent({
  align = 'start',
  alignOffset,
  anchor,
  collisionPadding = 8,
  side,
  sideOffset = 4,
  className,
  ...props
}: ComponentProps<typeof Primitive.Popup> & Place) {
  return (
    <Primitive.Portal>
      <Primitive.Positioner
        className={styles.positioner}
        {...{ align, alignOffset, anchor, collisionPadding, side, sideOffset }}
      >
        <Primitive.Popup className={withLook(cx(styles.popup, panel.panel), className)} {...props} />
      </Primitive.Positioner>
    </Primitive.Portal>
  );
}
