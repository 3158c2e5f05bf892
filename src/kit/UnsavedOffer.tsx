import { useRef } from 'react';
import { isTouchFirst, tabStopsOf } from './hand/keys';
import { SettingsActionButton, SettingsActions, SettingsInfoCard } from './SettingsPanel';
import styles from './UnsavedOffer.module.css';

interface UnsavedOfferProps<Edits> {
  /** `earlier`: what was typed and not saved; nothing is offered without it. */
  form: { earlier: Edits | null; discard: () => void };
  onRestore: (edits: Edits) => void;
}

/** The pressed button goes away with the offer, so the focus passes to the control that follows. */
function leave(offer: HTMLElement | null): void {
  const form = offer?.closest('form') ?? offer?.parentElement;
  if (!offer || !form || isTouchFirst()) return;
  tabStopsOf(form).some((stop) => {
    if (!(offer.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_FOLLOWING) || offer.contains(stop)) return false;
    if (stop.matches('[type="radio"]:not(:checked)')) return false;
    stop.focus();
    return document.activeElement === stop;
  });
}

/** Stands at the top of a form that was left before it was saved. */
export function UnsavedOffer<Edits>({ form, onRestore }: UnsavedOfferProps<Edits>) {
  const { earlier, discard } = form;
  const card = useRef<HTMLDivElement>(null);
  if (earlier === null) return null;
  const close = () => {
    leave(card.current);
    discard();
  };
  const restore = () => {
    onRestore(earlier);
    close();
  };
  return (
    <SettingsInfoCard ref={card} className={styles.offer} role="status">
      <p>You left this form before saving your changes.</p>
      <SettingsActions>
        <SettingsActionButton onClick={restore}>Restore changes</SettingsActionButton>
        <SettingsActionButton onClick={close}>Discard</SettingsActionButton>
      </SettingsActions>
    </SettingsInfoCard>
  );
}
