/*
 * Shows the database's name and description as lines that turn into fields when pressed.
 * `DatabaseHeader` reads both from the `host` store and gives each to an `EditableText`, which
 * keeps a draft while its field is open. An edit ends in one place, the blur handler: Enter and
 * Escape only blur the field, and a flag tells the handler whether to drop the draft. The name can
 * also open by itself, when keys meant for it are already being caught.
 */
import {
  type ChangeEvent,
  type FocusEvent,
  type KeyboardEvent,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useParams } from 'react-router';
import { useStore } from 'zustand';
import { useTextDraft } from '../../../data/autosave/useTextDraft';
import { useUnsavedDraft } from '../../../data/autosave/useUnsavedDraft';
import { namePlaceOf } from '../../../data/pages/typedTitle';
import { cx } from '../../../kit';
import { GrowingTextarea } from '../../../kit/GrowingTextarea';
import { leaveFocusTo } from '../../../kit/hand/focusHandover';
import { leavesKeys } from '../../../kit/hand/keyOwner';
import { isCatchingTyping, takeKeysFor, typeAgain } from '../../../kit/hand/typedAhead';
import { goOnWithRows } from '../../cells/addsRow';
import { databaseDescriptionOf, databaseNameOf, isDefaultName } from '../../session/databaseBlock';
import { useDatabaseSession } from '../../session/session';
import styles from './screen.module.css';

interface EditableTextProps {
  value: string;
  placeholder?: string;
  editLabel: string;
  fieldLabel: string;
  /** Enter begins a new line instead of saving. */
  hasLines?: boolean;
  /** Where the text is typed before its field is there. */
  place?: string;
  className: string | undefined;
  /** It shows only under the pointer: Tab leads past it. */
  isHidden?: boolean;
  /**
   * Not called here directly: it goes to `useUnsavedDraft`, which `endEdit` comes from.
   */
  onSave: (text: string) => void;
}

/** A text that turns into a field when pressed, and is saved once when the field is left. */
function EditableText({
  value,
  placeholder,
  editLabel,
  fieldLabel,
  hasLines = false,
  place,
  className,
  isHidden = false,
  onSave,
}: EditableTextProps) {
  // The type joins both elements, as one ref must fit the input as well as the textarea.
  const field = useRef<HTMLInputElement & HTMLTextAreaElement>(null);
  // A draft of null means closed, while an empty string is an open field that has been emptied. So
  // test for null, not for falsy.
  const { text: draft, ...edit } = useTextDraft(value, field);
  // A ref, because the blur handler reads it within the same key press, before a render could pass
  // on new state.
  const isCanceled = useRef(false);
  const line = useRef<HTMLButtonElement>(null);
  /** Something new opens its name by itself. */
  const [isNew, setNew] = useState(false);
  // While the field is closed the value stands in for the draft, so the two are equal and nothing
  // counts as changed.
  const endEdit = useUnsavedDraft(value, draft ?? value, onSave);
  const isOpen = draft !== null;
  const openForTyping = useEffectEvent(() => {
    if (place === undefined) return;
    // For caught typing the effect runs twice: first closed, where it opens the field, then open,
    // where the waiting keys are typed into it. The description has no place and skips both.
    if (isOpen) void typeAgain(takeKeysFor(place));
    else if (isCatchingTyping(place)) {
      setNew(true);
      edit.open();
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the field is there once it is open
  useLayoutEffect(() => openForTyping(), [isOpen]);
  if (draft === null) {
    return (
      <button
        ref={line}
        type="button"
        tabIndex={isHidden ? -1 : undefined}
        className={cx(styles.line, value === '' && styles.lineEmpty, className)}
        aria-label={editLabel}
        onClick={() => edit.open()}
      >
        {value || placeholder}
      </button>
    );
  }
  const Field = hasLines ? GrowingTextarea : 'input';
  return (
    <Field
      ref={field}
      className={cx(styles.line, styles.lineField, className)}
      aria-label={fieldLabel}
      placeholder={placeholder}
      autoFocus
      {...(isNew && draft === '' && leavesKeys)}
      value={draft}
      onFocus={(event: FocusEvent<HTMLInputElement | HTMLTextAreaElement>) => event.target.select()}
      onChange={(event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => edit.type(event.target.value)}
      onBlur={() => {
        // Reads the flag before the next line resets it; left set, it would cancel the following
        // edit as well.
        endEdit(isCanceled.current);
        isCanceled.current = false;
        setNew(false);
        edit.close();
      }}
      onKeyDown={(event: KeyboardEvent<HTMLElement>) => {
        // In a field with lines Enter is left to the browser, so there only Escape or leaving the
        // field ends the edit.
        const isDone = event.key === 'Escape' || (event.key === 'Enter' && !hasLines);
        if (!isDone) return;
        event.preventDefault();
        // Must be set before `blur()`, which runs the blur handler at once.
        isCanceled.current = event.key === 'Escape';
        // Looked up before the blur, which closes the field.
        const header = event.currentTarget.closest('header');
        event.currentTarget.blur();
        // `isNew` still has the value of this render, although the blur has just reset it. After
        // Escape the focus is handed over by a function, as the button is not there until the
        // field has gone.
        if (event.key === 'Enter' && header) goOnWithRows(header, isNew);
        else leaveFocusTo(() => line.current);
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
  // A default name is shown only as placeholder, so its field opens empty.
  const isNamed = !isDefaultName(name);
  // On a page "Tasks" a database named "tasks" does not repeat the page's name; on a page "Work"
  // that name stands above it.
  const isOtherName = isNamed && pageTitle !== '' && pageTitle.toLowerCase() !== name.toLowerCase();
  return (
    <header className={cx(styles.header, isOwnPage && styles.ownPage)}>
      <hgroup aria-label="Database identity">
        {isOtherName && (
          <p className={styles.pageName} title="Page name">
            {pageTitle}
          </p>
        )}
        <h2 className={styles.name} title="Database name">
          <EditableText
            value={isNamed ? name : ''}
            placeholder={name}
            editLabel={`Edit database name: ${name}`}
            fieldLabel="Database name"
            place={namePlaceOf(databaseId)}
            className={styles.nameLine}
            isHidden={isOwnPage}
            onSave={(text) => void actions.saveDatabaseTitle(text)}
          />
        </h2>
      </hgroup>
      <EditableText
        value={description}
        placeholder="Add description"
        editLabel={description || 'Add description'}
        fieldLabel="Description"
        hasLines
        className={styles.descriptionLine}
        onSave={(text) => void actions.saveDatabaseDescription(text)}
      />
    </header>
  );
}
