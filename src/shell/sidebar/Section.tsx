import { ChevronRight } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { cx } from '../../kit/cx';
import type { SectionId } from '../pages';
import styles from './Section.module.css';
import { toggleSection, useSidebar } from './sidebarStore';

interface SectionProps {
  id: SectionId;
  title: string;
  /** A page dropped anywhere on it joins it. */
  takesPages?: boolean;
  /** Buttons at the end of the header. */
  actions?: ReactNode;
  children: ReactNode;
}

/** Whether a dragged page is over the section itself and not over one of its pages. */
export const useIsDropSection = (id: SectionId): boolean =>
  useSidebar(({ dropPlace }) => dropPlace?.sectionId === id && dropPlace.pageId === null);

export function Section({ id, title, takesPages = false, actions, children }: SectionProps) {
  const isOpen = useSidebar(({ closedSections }) => !closedSections.has(id));
  const isOver = useIsDropSection(id);
  return (
    <section className={cx(styles.section, isOver && styles.over)} data-section={takesPages ? id : undefined}>
      <div className={styles.header}>
        <h2 className={styles.heading}>
          <button type="button" className={styles.toggle} aria-expanded={isOpen} onClick={() => toggleSection(id)}>
            {title}
            <ChevronRight aria-hidden />
          </button>
        </h2>
        {actions}
      </div>
      {isOpen && children}
    </section>
  );
}

export function SectionAction({ label, ...props }: ComponentProps<'button'> & { label: string }) {
  return <button type="button" className={styles.action} aria-label={label} title={label} data-once {...props} />;
}
