/*
 * Draws one option as a colored pill: a color that is not a string counts as none, the whole name
 * stays readable as the tooltip, and children, such as a button, follow the name.
 */
import type { ReactNode } from 'react';
import { getOptionColor } from '../../engine/values/presentation';
import styles from './options.module.css';

interface OptionPillProps {
  name: string;
  color?: unknown;
  width?: number;
  /** As for `ChosenValues`, where it holds a button of its own. */
  isNamed?: boolean;
  children?: ReactNode;
}

export function OptionPill({ name, color, width, isNamed, children }: OptionPillProps) {
  const background = getOptionColor(typeof color === 'string' ? color : undefined);
  return (
    <span className={styles.pill} style={{ background, width }} title={name}>
      <span className={styles.pillName} aria-hidden={isNamed}>
        {name}
      </span>
      {children}
    </span>
  );
}
