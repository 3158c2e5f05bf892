import { Switch as Primitive } from '@base-ui/react/switch';
import type { ComponentProps } from 'react';
import { withLook } from './dress';
import styles from './Switch.module.css';

/** Wrap it and its text in a `<label>`, or give it an `aria-label`. */
export function Switch({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root className={withLook(styles.switch, className)} {...props}>
      <Primitive.Thumb className={styles.thumb} />
    </Primitive.Root>
  );
}
