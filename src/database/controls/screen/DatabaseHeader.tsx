import { useRef, useState } from 'react';
import { useParams } from 'react-router';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { databaseDescriptionOf, databaseNameOf } from '../container/databaseBlock';
import { useDatabaseSession } from '../session/session';
import styles from './screen.module.css';

/** A text that turns into a field when pressed, and is saved once when the field is left. */
function EditableLine({
  value,
  placeholder,
  editLabel,
  fieldLabel,
  className,
  onSave,
}: {
  value: string;
  placeholder?: string;
  editLabel: string;
  fieldLabel: string;
  className: string | undefined;
  onSave: (text: string) => void;
}) {
  const [draft, setDraft] = useState<string | null>(null);
  const isCancelled = useRef(false);
  if (draft === null) {
    return (
      <button
        type="button"
        className={cx(styles.line, value === '' && styles.lineEmpty, className)}
        aria-label={editLabel}
        onClick={() => setDraft(value)}
      >
        {value || placeholder}
      </button>
    );
  }
  return (
    <input
      className={cx(styles.line, styles.lineField, className)}
      aria-label={fieldLabel}
      placeholder={placeholder}
      // biome-ignore lint/a11y/noAutofocus: it takes the place of what was just pressed
      autoFocus
      value={draft}
      onFocus={(event) => event.target.select()}
      onChange={(event) => setDraft(event.target.value)}
      onBlur={() => {
        if (!isCancelled.current && draft !== value) onSave(draft);
        isCancelled.current = false;
        setDraft(null);
      }}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
        event.preventDefault();
        isCancelled.current = event.key === 'Escape';
        event.currentTarget.blur();
      }}
    />
  );
}

/** The database's name and description. */
export function DatabaseHeader() {
  const { databaseId, host, actions } = useDatabaseSession();
  // On a database's own page the page's title above says its name already.
  const isOwnPage = useParams().pageId === databaseId;
  const name = useStore(host, databaseNameOf);
  const description = useStore(host, databaseDescriptionOf);
  const pageTitle = useStore(host, (state) => state.parentPageTitle?.trim() ?? '');
  const isOtherName = pageTitle !== '' && pageTitle.toLowerCase() !== name.toLowerCase();
  return (
    <header className={cx(styles.header, isOwnPage && styles.ownPage)}>
      {isOtherName && (
        <p className={styles.identity} role="note" aria-label="Database identity">
          <span title="Page name">{pageTitle}</span>
          <span aria-hidden>/</span>
          <span title="Database name">{name}</span>
        </p>
      )}
      <h2 className={styles.name}>
        <EditableLine
          value={name}
          editLabel={`Edit database name: ${name}`}
          fieldLabel="Database name"
          className={styles.nameLine}
          onSave={(text) => void actions.saveDatabaseTitle(text)}
        />
      </h2>
      <EditableLine
        value={description}
        placeholder="Add description"
        editLabel={description || 'Add description'}
        fieldLabel="Description"
        className={styles.descriptionLine}
        onSave={(text) => void actions.saveDatabaseDescription(text)}
      />
    </header>
  );
}
