/*
 * Draws a set of layouts as labelled radio buttons with icons. It holds no choice of its own: the
 * caller passes `value` and must update it in `onChange`, or the old choice stays checked.
 */
import { useId } from 'react';
import { PageIcon } from '../../../comments/PageIcon';
import { cx } from '../../../kit';
import type { LayoutChoice, ViewType } from '../../engine/layouts/layouts';
import styles from './viewTabs.module.css';

interface LayoutChoicesProps {
  layouts: readonly LayoutChoice[];
  value: ViewType;
  onChange: (layout: ViewType) => void;
}

export function LayoutChoices({ layouts, value, onChange }: LayoutChoicesProps) {
  // Gives each group its own radio name, so two pickers on one page do not uncheck each other.
  const groupName = useId();
  return (
    <div className={styles.layouts} role="radiogroup" aria-label="View layout">
      {layouts.map(({ type, name, icon, description }) => (
        <label key={type} className={cx(styles.layout, type === value && 'active')} title={description}>
          <input
            type="radio"
            name={groupName}
            aria-label={`${name} view`}
            checked={type === value}
            onChange={() => onChange(type)}
          />
          <PageIcon icon={icon} />
          {name}
        </label>
      ))}
    </div>
  );
}
