/*
 * Shows a dialog for choosing the page that a link leads to and the style in which it is drawn. It
 * keeps no choice of its own: the variant comes from the parent, and a new variant or a chosen
 * page goes back through callbacks. The ref to the search field is made outside Choice because the
 * dialog needs it for the first focus, while Choice reads from it whether something was typed.
 */
import { type KeyboardEvent, type RefObject, useId, useRef } from 'react';
import { cx } from '../../kit/cx';
import { Dialog, DialogContent } from '../../kit/Dialog';
import { stepFocus } from '../../kit/hand/keys';
import type { PageRecord } from '../../shared/records';
import type { HistoryDirection } from '../model/history';
import { historyKey } from '../text/editing';
import { PageChoices } from './PageChoices';
import styles from './PageLinkPicker.module.css';
import type { PageLinkVariant } from './pageLinks';

const VARIANTS: ReadonlyArray<{ variant: PageLinkVariant; name: string }> = [
  { variant: 'simple', name: 'Simple link' },
  { variant: 'preview', name: 'Preview card' },
];

interface PageLinkPickerProps {
  isOpen: boolean;
  variant: PageLinkVariant;
  onVariantChange: (variant: PageLinkVariant) => void;
  onChoose: (page: PageRecord) => void;
  onClose: () => void;
  /** Undo and redo, as long as nothing was typed here. */
  onHistory: (direction: HistoryDirection) => void;
}

/** Where a link leads to, and how it looks. */
export function PageLinkPicker({ isOpen, onClose, ...choice }: PageLinkPickerProps) {
  const search = useRef<HTMLInputElement>(null);
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        aria-label="Link to page"
        closeLabel="Close link page"
        className={styles.panel}
        initialFocus={search}
        finalFocus={false}
      >
        <Choice {...choice} search={search} />
      </DialogContent>
    </Dialog>
  );
}

type ChoiceProps = Omit<PageLinkPickerProps, 'isOpen' | 'onClose'> & {
  search: RefObject<HTMLInputElement | null>;
};

function Choice({ variant, onVariantChange, onChoose, onHistory, search }: ChoiceProps) {
  // A generated id keeps the fieldset tied to its own label even when several pickers are mounted
  // at once.
  const groupId = useId();
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // With text in the search field, undo and redo belong to the field, so no direction is looked
    // up. With an empty field, or before the field is mounted, historyKey decides whether the key
    // is one of them.
    const direction = search.current?.value ? null : historyKey(event);
    if (!direction) {
      // Other keys may move the focus between the inputs and the elements marked with data-page.
      stepFocus(event, 'input, [data-page]');
      return;
    }
    // The browser would otherwise also run its own undo or redo in the search field.
    event.preventDefault();
    onHistory(direction);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the field and the buttons inside
    <div className={styles.choice} onKeyDown={onKeyDown}>
      <header className={styles.header}>
        <p className={styles.kicker}>Link page</p>
        <h2>Link to a page</h2>
        <p>Choose an existing page or database for this block.</p>
      </header>
      <PageChoices search={search} label="Search pages to link" onChoose={onChoose}>
        <fieldset className={styles.variants} aria-labelledby={groupId}>
          <span id={groupId}>Display style</span>
          {VARIANTS.map(({ variant: offered, name }) => (
            <button
              key={offered}
              type="button"
              className={cx(offered === variant && 'is-selected')}
              aria-pressed={offered === variant}
              onClick={() => onVariantChange(offered)}
            >
              {name}
            </button>
          ))}
        </fieldset>
      </PageChoices>
    </div>
  );
}
