import { type FormEvent, useState } from 'react';
import { Button, cx } from '../../../kit';
import { leaveFocusTo } from '../../../kit/hand/focusHandover';
import { type BoardColumnInfo, boardColumnIdToValue } from '../../engine/layouts/board';
import { toRichText } from '../../engine/values/text';
import { useDatabaseSession } from '../../session/session';
import cards from '../cards/cards.module.css';
import styles from './board.module.css';
import type { BoardSettings } from './boardSettings';
import { keepNewCardName } from './newCardNames';

interface QuickAddProps {
  column: BoardColumnInfo;
  settings: BoardSettings;
  /** What was typed in each column, kept while another column's form is open. */
  drafts: Map<string, string>;
  /** It was open when the board was left, and nobody pressed its button. */
  isRestored: boolean;
  onClose: () => void;
}

/** Shows the end of the column's cards, where a new one is added. */
function showLastCard(form: Element | null): void {
  const list = form?.parentElement?.previousElementSibling;
  list?.scrollTo({ top: list.scrollHeight });
}

/** Adds a card to a column. */
export function QuickAdd({ column, settings: { group, title }, drafts, isRestored, onClose }: QuickAddProps) {
  const { actions } = useDatabaseSession();
  const [text, setText] = useState(drafts.get(column.id) ?? '');

  const close = (form: Element | null) => {
    const body = form?.closest('[data-column-id]');
    // The next key may begin another card.
    leaveFocusTo(() => body?.querySelector('[data-quick-add]'));
    keepNewCardName(drafts, column.id, null);
    onClose();
  };

  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    const form = event.currentTarget;
    const list = form.parentElement?.previousElementSibling;
    const name = text.trim();
    const values = {
      ...(group && { [group.property_id]: boardColumnIdToValue(column.id) }),
      ...(name && { [title.property_id]: toRichText(name) }),
    };
    // The card shows at once, and keeps its name also when it cannot be stored.
    void actions.addDatabaseRow(values, { keepsCursor: true });
    close(form);
    requestAnimationFrame(() => list?.scrollTo({ top: list.scrollHeight }));
  };

  const placeholder = column.isNoValueColumn ? 'Untitled ungrouped page' : `Untitled in ${column.name}`;
  return (
    <form
      // The form is higher than the button that it replaces, and would cover the card that was just added.
      ref={showLastCard}
      className={cx(cards.card, styles.quickAdd)}
      onSubmit={submit}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        close(event.currentTarget);
      }}
    >
      <input
        // biome-ignore lint/a11y/noAutofocus: it replaces the button that was just pressed
        autoFocus={!isRestored}
        aria-label={`Title of the new page in ${column.name}`}
        placeholder={placeholder}
        value={text}
        onChange={(event) => {
          setText(event.target.value);
          keepNewCardName(drafts, column.id, event.target.value);
        }}
      />
      <Button type="submit" size="sm">
        Add
      </Button>
      <Button variant="ghost" size="sm" onClick={(event) => close(event.currentTarget.form)}>
        Cancel
      </Button>
    </form>
  );
}
