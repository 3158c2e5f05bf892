import type { ComponentProps, MouseEvent } from 'react';
import styles from './Button.module.css';
import { cx } from './cx';

export type ButtonVariant = 'default' | 'destructive' | 'outline' | 'secondary' | 'ghost' | 'link';
export type ButtonSize = 'default' | 'sm' | 'lg' | 'icon';

export interface ButtonLook {
  variant?: ButtonVariant;
  size?: ButtonSize;
  className?: string;
}

/** The classes of a button, for what must look like one and is none: `<Link className={buttonVariants({...})}>`. */
export function buttonVariants({ variant = 'default', size = 'default', className }: ButtonLook = {}): string {
  return cx(styles.button, styles[variant], styles[`size-${size}`], className);
}

export interface ButtonProps extends ComponentProps<'button'>, ButtonLook {
  /** Disabled for the moment. Unlike `disabled`, it keeps the keyboard's focus. */
  busy?: boolean;
}

// Enter in a form's field clicks its submit button, so this stops that too.
const BUSY = { 'aria-disabled': true, onClick: (event: MouseEvent) => event.preventDefault() };

/** Submits a form only when asked to with `type="submit"`. */
export function Button({ variant, size, className, busy, type = 'button', ...props }: ButtonProps) {
  return <button type={type} className={buttonVariants({ variant, size, className })} {...props} {...(busy && BUSY)} />;
}
