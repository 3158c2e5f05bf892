import { Progress as Primitive } from '@base-ui/react/progress';
import type { ComponentProps } from 'react';
import styles from './Progress.module.css';
import { mergeClassName } from './styled';

/** `value` from 0 to `max` (100); null while the length of the work is unknown. */
export function Progress({ className, ...props }: Omit<ComponentProps<typeof Primitive.Root>, 'children'>) {
  return (
    <Primitive.Root className={mergeClassName(styles.progress, className)} {...props}>
      <Primitive.Track className={styles.track}>
        <Primitive.Indicator className={styles.filled} />
      </Primitive.Track>
    </Primitive.Root>
  );
}
