import type { ComponentProps } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { getRowDataAttributes } from '../../engine/layouts/selection';
import { useDatabaseSession } from '../../session/session';
import { useRowColor } from '../shared/colorRuleStyle';
import { openRowMenu } from '../shared/openRowMenu';
import styles from './cards.module.css';

interface RowCardProps extends ComponentProps<'article'> {
  row: DatabaseRow;
  label: string;
}

/** The frame of a row outside a table: a click, Enter or Space opens it, and the context menu is the row's. */
export function RowCard({ row, label, className, style, ...props }: RowCardProps) {
  const session = useDatabaseSession();
  const { actions, selection } = session;
  const color = useRowColor(row.id);
  const isSelected = useStore(selection, (state) => state.selectedIds.has(row.id));
  return (
    <article
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it holds buttons, so it cannot be one itself
      tabIndex={0}
      aria-label={label}
      {...getRowDataAttributes(row)}
      className={cx(styles.row, color.className, isSelected && styles.selected, className)}
      style={{ ...color.style, ...style }}
      onClick={(event) => {
        // Clicks in popovers that a value opened bubble up to here through React.
        if (event.target instanceof Node && event.currentTarget.contains(event.target)) actions.openRow(event, row);
      }}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
        event.preventDefault();
        actions.openRow(event, row);
      }}
      onContextMenu={(event) => {
        if (!(event.target instanceof Element) || event.target.closest('input, textarea, a')) return;
        openRowMenu(event, row, session);
      }}
      {...props}
    />
  );
}
