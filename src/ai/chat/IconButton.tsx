/*
 * Draws a ghost button around an icon, with one label as accessible name and tooltip; props spread
 * last override these defaults.
 */
import type { LucideIcon } from 'lucide-react';
import { Button, type ButtonProps } from '../../kit';
import styles from './Messages.module.css';

export function IconButton({ label, Icon, ...props }: ButtonProps & { label: string; Icon: LucideIcon }) {
  return (
    <Button variant="ghost" size="icon" className={styles.iconButton} aria-label={label} title={label} {...props}>
      <Icon aria-hidden />
    </Button>
  );
}
