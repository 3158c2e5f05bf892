/*
 * Draws rows as buttons that open them, alone or as the list of a panel. The panel hands its title
 * and color properties on to each button and works out the time per row. It remembers what had the
 * focus when it was first drawn, takes the focus itself once mounted, and gives it back when it is
 * closed by Escape or its button.
 */
import { X } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { PageIcon } from '../../../comments/PageIcon';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { findPageIcon } from '../../../shared/pageIcons';
import { getRowOptionColor } from '../../engine/layouts/cards';
import { useDatabaseSession } from '../../session/session';
import { VirtualList } from '../scrolling/VirtualList';
import { BarButton, Swatch } from '../shared/ViewBar';
import styles from '../shared/viewBar.module.css';
import cards from './cards.module.css';
import { titleOf } from './rowText';

interface RowButtonProps {
  row: DatabaseRow;
  titleProperty: SchemaProperty;
  /**
   * Without it no swatch is drawn; a row with no color for it gets a swatch in the border color.
   */
  colorProperty?: SchemaProperty | null;
  time?: string;
  detail?: ReactNode;
}

/** One line that opens a row. */
export function RowButton({ row, titleProperty, colorProperty, time, detail }: RowButtonProps) {
  const { actions } = useDatabaseSession();
  const title = titleOf(row, titleProperty);
  return (
    <button type="button" className={styles.rowButton} title={title} onClick={(event) => actions.openRow(event, row)}>
      {colorProperty && <Swatch color={getRowOptionColor(row, colorProperty) ?? 'var(--border-strong)'} />}
      {time && <time className={styles.rowTime}>{time}</time>}
      <PageIcon icon={findPageIcon(row)} />
      <span className={styles.rowTitle}>{title}</span>
      {detail && <span className={styles.rowDetail}>{detail}</span>}
    </button>
  );
}

interface RowPanelProps extends Pick<RowButtonProps, 'titleProperty' | 'colorProperty'> {
  label: string;
  heading: string;
  closeLabel: string;
  /** In place of the cross. */
  closeText?: string;
  emptyText: string;
  rows: readonly DatabaseRow[];
  timeOf?: (row: DatabaseRow) => string;
  onClose: () => void;
}

/** The rows behind a day or a bar, below the view. It comes into sight and takes the focus when it is mounted. */
export function RowPanel({
  label,
  heading,
  closeLabel,
  closeText,
  emptyText,
  rows,
  timeOf,
  onClose,
  ...rowProps
}: RowPanelProps) {
  const panel = useRef<HTMLElement>(null);
  // Taken during the first render, because the effect below moves the focus into the panel. Later
  // renders do not change it.
  const opener = useRef(document.activeElement);
  useEffect(() => {
    // Focusing alone could make the browser scroll as it likes, so that is turned off and the next
    // line scrolls no further than needed.
    panel.current?.focus({ preventScroll: true });
    panel.current?.scrollIntoView?.({ block: 'nearest' });
  }, []);
  const close = () => {
    // The opener can be a drawn shape as well as a button, and SVG elements are not HTML elements.
    // The focus moves before `onClose`, while the panel still exists.
    if (opener.current instanceof HTMLElement || opener.current instanceof SVGElement) opener.current.focus();
    onClose();
  };
  return (
    <section
      ref={panel}
      className={styles.panel}
      aria-label={label}
      tabIndex={-1}
      onKeyDown={(event) => event.key === 'Escape' && close()}
    >
      <header>
        <h4>{heading}</h4>
        <BarButton title="Close" aria-label={closeLabel} onClick={close}>
          {closeText ?? <X aria-hidden />}
        </BarButton>
      </header>
      <div className={styles.panelRows}>
        {rows.length === 0 && <p className={cards.empty}>{emptyText}</p>}
        <VirtualList items={rows} itemHeight={32}>
          {(row) => <RowButton row={row} time={timeOf?.(row)} {...rowProps} />}
        </VirtualList>
      </div>
    </section>
  );
}
