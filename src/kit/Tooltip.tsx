/*
 * Tooltip parts on Base UI's primitives, where the content brings its own portal and positioner,
 * so callers write only what the popup shows.
 */
import { Tooltip as Primitive } from '@base-ui/react/tooltip';
import type { ComponentProps } from 'react';
import { mergeClassName } from './styled';
import styles from './Tooltip.module.css';

export const Tooltip = Primitive.Root;
/** Give the element its own name too: a tooltip is not read out to everyone. */
export const TooltipTrigger = Primitive.Trigger;

type Place = Pick<ComponentProps<typeof Primitive.Positioner>, 'align' | 'side' | 'sideOffset'>;

export function TooltipContent({
  align,
  side,
  sideOffset = 4,
  className,
  ...props
}: ComponentProps<typeof Primitive.Popup> & Place) {
  // The placement goes to the positioner and all other properties to the popup, so a caller's
  // `className` styles the bubble and not the box that places it.
  return (
    <Primitive.Portal>
      <Primitive.Positioner className={styles.positioner} {...{ align, side, sideOffset }}>
        <Primitive.Popup className={mergeClassName(styles.tooltip, className)} {...props} />
      </Primitive.Positioner>
    </Primitive.Portal>
  );
}
