import { SettingsActionButton, SettingsActions, SettingsInfoCard } from './SettingsPanel';
import styles from './UnsavedOffer.module.css';

interface UnsavedOfferProps<Edits> {
  /** `earlier`: what was typed and not saved; nothing is offered without it. */
  form: { earlier: Edits | null; discard: () => void };
  onRestore: (edits: Edits) => void;
}

/** Stands at the top of a form that was left before it was saved. */
export function UnsavedOffer<Edits>({ form, onRestore }: UnsavedOfferProps<Edits>) {
  const { earlier, discard } = form;
  if (earlier === null) return null;
  const restore = () => {
    onRestore(earlier);
    discard();
  };
  return (
    <SettingsInfoCard className={styles.offer} role="status">
      <p>You left this form before saving your changes.</p>
      <SettingsActions>
        <SettingsActionButton onClick={restore}>Restore changes</SettingsActionButton>
        <SettingsActionButton onClick={discard}>Discard</SettingsActionButton>
      </SettingsActions>
    </SettingsInfoCard>
  );
}
