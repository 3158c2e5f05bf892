import { ChevronRight } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { cx, PopoverItem } from '../../../kit';
import styles from './menu.module.css';

/** A titled part of the database menu. */
export function MenuSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.section} aria-label={title}>
      <h4>{title}</h4>
      {children}
    </section>
  );
}

interface ExpanderProps {
  icon: ReactNode;
  isExpanded: boolean;
  onToggle: () => void;
  /** The section stands above its entry, and shows itself. */
  opensAbove?: boolean;
  children: ReactNode;
}

/** An entry that shows or hides a section. */
export function Expander({ icon, isExpanded, onToggle, opensAbove = false, children }: ExpanderProps) {
  const entry = useRef<HTMLButtonElement>(null);
  // The section would otherwise open below the menu's edge.
  useEffect(() => {
    if (isExpanded && !opensAbove) entry.current?.scrollIntoView?.({ block: 'start' });
  }, [isExpanded, opensAbove]);
  return (
    <PopoverItem ref={entry} icon={icon} aria-expanded={isExpanded} onClick={onToggle}>
      {children}
      <ChevronRight className={cx(styles.arrow, isExpanded && 'expanded')} aria-hidden />
    </PopoverItem>
  );
}
