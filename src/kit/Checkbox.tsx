import { Checkbox as Primitive } from '@base-ui/react/checkbox';
import { Check, Minus } from 'lucide-react';
import type { ComponentProps } from 'react';
import styles from './Checkbox.module.css';
import { mergeClassName } from './styled';

/** Wrap it and its text in a `<label>`, or give it an `aria-label`. */
export function Checkbox({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root className={mergeClassName(styles.box, className)} {...props}>
      <Primitive.Indicator className={styles.mark}>
        {props.indeterminate ? <Minus aria-hidden /> : <Check aria-hidden />}
      </Primitive.Indicator>
    </Primitive.Root>
  );
}
