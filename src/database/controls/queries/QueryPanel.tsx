/*
 * Provides the popover frame and entry tools that the sort and group panels share. The caller
 * supplies the texts, the entries as children and the actions to run; the panel arranges them and
 * takes care of keyboard focus. An empty list is replaced by a short message, and the clear button
 * is left out.
 */
import { ArrowDown, ArrowUp, Plus, X } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { Popover } from '../../../kit';
import { ToolButton } from '../../../kit/ToolButton';
import type { listChanges } from '../../engine/values/listChanges';
import styles from './queries.module.css';

interface QueryPanelProps {
  title: string;
  anchor: () => HTMLElement | null;
  closeText: string;
  /**
   * Offered only while there are entries.
   */
  clear: { text: string; title?: string; run: () => void };
  /**
   * The button stays visible when adding is not possible, but is disabled.
   */
  add: { text: string; isPossible: boolean; run: () => void };
  /** What stands in place of an empty list. */
  nothing: readonly [title: string, text: string];
  /** Below the list. */
  note?: string;
  onClose: () => void;
  /** The entries, each with its tools. */
  children: ReactNode[];
}

const PLACE = { margin: 10, gap: 4, align: 'end' } as const;

/** A list of entries under its toolbar button: what a view sorts or groups its rows by. */
export function QueryPanel({
  title,
  anchor,
  closeText,
  clear,
  add,
  nothing,
  note,
  onClose,
  children,
}: QueryPanelProps) {
  // The close button disappears with the panel, which would drop the keyboard focus, so focus goes
  // back to the toolbar button.
  const close = () => {
    onClose();
    anchor()?.focus({ preventScroll: true });
  };
  // Moves focus to the first control of the new entry. flushSync makes React render the addition
  // before the lookup; without it, the element before the foot would still be the old last entry
  // or the empty message. This relies on the entries standing directly before the foot and on
  // add.run updating state synchronously.
  const addEntry = ({ currentTarget }: MouseEvent) => {
    const foot = currentTarget.parentElement;
    flushSync(add.run);
    foot?.previousElementSibling?.querySelector<HTMLElement>('select, button')?.focus();
  };
  // The initial focus selector skips the buttons in the head. It matches controls inside elements
  // marked data-entry, which callers must set on their entries, and the add button when enabled.
  return (
    <Popover
      label={title}
      anchor={anchor}
      placement={PLACE}
      width="min(380px, 100vw - 20px)"
      initialFocus="[data-entry] :is(select, button), [data-choice]:enabled"
      onClose={onClose}
    >
      <div className={styles.head}>
        <h3>{title}</h3>
        {children.length > 0 && (
          <button type="button" className={styles.quiet} title={clear.title} onClick={clear.run}>
            {clear.text}
          </button>
        )}
        <ToolButton label={closeText} title="Close" onClick={close}>
          <X aria-hidden />
        </ToolButton>
      </div>
      {children.length > 0 ? (
        children
      ) : (
        <p className={styles.nothing}>
          <strong>{nothing[0]}</strong>
          {nothing[1]}
        </p>
      )}
      <div className={styles.foot}>
        <button
          type="button"
          data-choice
          data-once
          className={styles.quiet}
          disabled={!add.isPossible}
          onClick={addEntry}
        >
          <Plus aria-hidden />
          {add.text}
        </button>
        {note && <span role="status">{note}</span>}
      </div>
    </Popover>
  );
}

interface EntryToolsProps {
  kind: 'sort' | 'group';
  /** Of the property. */
  name: string;
  index: number;
  count: number;
  /**
   * Only the two operations that do not depend on the entry type, so the sort and group lists both
   * fit.
   */
  list: Pick<ReturnType<typeof listChanges>, 'move' | 'remove'>;
}

/** Changes the place of an entry in its list, or takes it out. */
export function EntryTools({ kind, name, index, count, list }: EntryToolsProps) {
  const entry = `${kind} for ${name}`;
  // Tooltips are short and labels name the property. For a group by Status they are "Move group
  // up" and "Move group for Status up"; a sort's tooltip is just "Move up".
  const what = kind === 'group' ? 'group ' : '';
  return (
    <span className={styles.tools}>
      <ToolButton
        title={`Move ${what}up`}
        label={`Move ${entry} up`}
        disabled={index === 0}
        onClick={() => list.move(index, 'up')}
      >
        <ArrowUp aria-hidden />
      </ToolButton>
      <ToolButton
        title={`Move ${what}down`}
        label={`Move ${entry} down`}
        disabled={index === count - 1}
        onClick={() => list.move(index, 'down')}
      >
        <ArrowDown aria-hidden />
      </ToolButton>
      <ToolButton title={`Remove ${kind}`} label={`Remove ${entry}`} onClick={() => list.remove(index)}>
        <X aria-hidden />
      </ToolButton>
    </span>
  );
}
