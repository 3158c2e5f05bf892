import { Avatar as Primitive } from '@base-ui/react/avatar';
import type { ComponentProps } from 'react';
import styles from './Avatar.module.css';
import { mergeClassName, styled } from './styled';

export const Avatar = styled(Primitive.Root, styles.avatar);
/** Shown while there is no picture, or when it failed to load. */
export const AvatarFallback = styled(Primitive.Fallback, styles.fallback);

export function AvatarImage({ className, ...props }: ComponentProps<typeof Primitive.Image>) {
  return (
    <Primitive.Image referrerPolicy="no-referrer" className={mergeClassName(styles.image, className)} {...props} />
  );
}
