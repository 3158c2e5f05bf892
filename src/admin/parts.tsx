/*
 * Supplies the pieces that the admin tabs share: a gate by role, a header, a card, a figure with
 * its caption and a source line. All but the gate are plain layout and take what they show from
 * their props. The gate reads the role through useAuth and holds its children back until that role
 * is settled.
 */
import { type ComponentProps, type ReactNode, useId } from 'react';
import { isOwnerOrAdminRole } from '../core/auth/roles';
import { useAuth } from '../core/auth/useAuth';
import { cx } from '../kit/cx';
import { SettingsStatus } from '../kit/SettingsPanel';
import { StatePanel } from '../kit/States';
import styles from './admin.module.css';
import { localTime } from './format';

/** Mounts its children, and so starts their reads, only for an operator. */
export function OperatorsOnly({ refusal, children }: { refusal: string; children: ReactNode }) {
  const { role, roleLoading } = useAuth();
  // Checked before the role, as an operator whose role is still loading could otherwise see the
  // refusal for a moment.
  if (roleLoading) return <StatePanel state="loading" text="Checking operator access..." />;
  return isOwnerOrAdminRole(role) ? children : <SettingsStatus type="error">{refusal}</SettingsStatus>;
}

interface TabHeaderProps {
  eyebrow?: ReactNode;
  title: string;
  description?: ReactNode;
  /** The controls beside it. */
  children?: ReactNode;
}

export function TabHeader({ eyebrow, title, description, children }: TabHeaderProps) {
  return (
    <header className={styles.header}>
      <div className={styles.heading}>
        {eyebrow && <p className={styles.small}>{eyebrow}</p>}
        <h2>{title}</h2>
        {description && <p className={styles.muted}>{description}</p>}
      </div>
      {children && <div className={styles.row}>{children}</div>}
    </header>
  );
}

/**
 * The section's own `title` attribute is taken out of the type, so that here the name means the
 * required heading and not a tooltip.
 */
interface CardProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: string;
  description?: ReactNode;
  /** At the end of the title's line. */
  aside?: ReactNode;
}

/**
 * useId gives each card its own id, so several on one page are each named by their own heading.
 * className is merged with the card's, while the remaining props are spread last and can replace
 * aria-labelledby.
 */
export function Card({ title, description, aside, className, children, ...section }: CardProps) {
  const titleId = useId();
  return (
    <section className={cx(styles.card, className)} aria-labelledby={titleId} {...section}>
      <div className={styles.cardHead}>
        <div className={styles.heading}>
          <h3 id={titleId}>{title}</h3>
          {description && <p className={styles.muted}>{description}</p>}
        </div>
        {aside}
      </div>
      {children}
    </section>
  );
}

/**
 * A value without a digit, such as "Unavailable" or a dash, gets the extra class; "0" still counts
 * as a figure.
 */
export function Figure({ value, caption }: { value: string; caption: string }) {
  return (
    <p>
      <strong className={cx(styles.figure, !/\d/.test(value) && styles.noFigure)}>{value}</strong>{' '}
      <span className={styles.small}>{caption}</span>
    </p>
  );
}

export function SourceLine({ source, generatedAt }: { source: string; generatedAt: string }) {
  return (
    <p className={styles.small}>
      Source: {source} · Updated {localTime(generatedAt)}
    </p>
  );
}
