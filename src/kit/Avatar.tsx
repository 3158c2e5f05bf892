import { Avatar as Primitive } from '@base-ui/react/avatar';
import type { ComponentProps } from 'react';
import styles from './Avatar.module.css';
import { dress, withLook } from './dress';

export const Avatar = dress(Primitive.Root, styles.avatar);
/** Shown while there is no picture, or when it failed to load. */
export const AvatarFallback = dress(Primitive.Fallback, styles.fallback);

export function AvatarImage({ className, ...props }: ComponentProps<typeof Primitive.Image>) {
  return <Primitive.Image referrerPolicy="no-referrer" className={withLook(styles.image, className)} {...props} />;
}
