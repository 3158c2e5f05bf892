/*
 * Translates an older or looser set of variant and size names into those of `Button`, and adds a
 * loading state. The two tables do the translation and also supply the types of the props, so a
 * new name needs only a new entry.
 */
import { Button, type ButtonProps, type ButtonSize, type ButtonVariant } from './Button';
import styles from './CompatButton.module.css';
import { cx } from './cx';
import { Spinner } from './Spinner';

/**
 * Several names share one look here: "primary" and "success" both become "default". The class
 * `styles[variant]`, chosen by the untranslated name, can still tell them apart. `satisfies`
 * checks the values but keeps the exact keys for `keyof`.
 */
const VARIANTS = {
  default: 'outline',
  primary: 'default',
  success: 'default',
  warning: 'default',
  error: 'destructive',
  danger: 'destructive',
  destructive: 'destructive',
  secondary: 'secondary',
  outline: 'outline',
  ghost: 'ghost',
  link: 'link',
} satisfies Record<string, ButtonVariant>;

const SIZES = {
  small: 'sm',
  sm: 'sm',
  middle: 'default',
  md: 'default',
  default: 'default',
  large: 'lg',
  lg: 'lg',
  icon: 'icon',
} satisfies Record<string, ButtonSize>;

/**
 * The inherited `variant` and `size` are left out because their names differ from the ones
 * accepted here.
 */
interface CompatButtonProps extends Omit<ButtonProps, 'variant' | 'size'> {
  variant?: keyof typeof VARIANTS;
  size?: keyof typeof SIZES;
  /** Shows a spinner before the content and disables the button. */
  loading?: boolean;
}

/** `Button` with variants named by meaning and a loading state. */
export function CompatButton({
  variant = 'default',
  size = 'default',
  loading = false,
  disabled,
  className,
  children,
  ...props
}: CompatButtonProps) {
  return (
    <Button
      variant={VARIANTS[variant]}
      size={SIZES[size]}
      className={cx(styles[variant], className)}
      disabled={disabled || loading}
      {...props}
    >
      {loading && <Spinner size="sm" />}
      {children}
    </Button>
  );
}
CompatButton.displayName = 'Button';
