import { Switch as Primitive } from '@base-ui/react/switch';
import type { ComponentProps } from 'react';
import styles from './Switch.module.css';
import { mergeClassName } from './styled';

/** Wrap it and its text in a `<label>`, or give it an `aria-label`. */
export function Switch({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root className={mergeClassName(styles.switch, className)} {...props}>
      <Primitive.Thumb className={styles.thumb} />
    </Primitive.Root>
  );
}
