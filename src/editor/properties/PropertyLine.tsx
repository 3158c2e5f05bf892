/*
 * Draws one property of a row as an entry of a definition list: the name or a rename form, the
 * value's editor, and the buttons. Schema changes start here but run in rowSchemaActions or in the
 * parent's `onDelete`, wrapped in `attempt`, which turns an error into a notification. The value
 * is not kept here: edits pass through the parent's `actions`, and `mark` brings the state of
 * saving back. Deleting takes two steps, the dialog's confirmation and then the parent's work.
 */
import { Check, MessageSquare, Pencil, Trash2 } from 'lucide-react';
import { type ComponentProps, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useNotification } from '../../core/notices/NotificationProvider';
import { EditableCell } from '../../database/cells';
import { cellCommentsOf, commentsButtonName } from '../../database/cells/cellText';
import { DeletePropertyDialog } from '../../database/cells/DeletePropertyDialog';
import { PropertyTypeIcon } from '../../database/controls';
import { copyValue } from '../../database/views/cards/copyValue';
import { Button, type ButtonProps } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { keepsKeys } from '../../kit/hand/keyOwner';
import type { DatabaseRow, SchemaProperty } from '../../shared/databaseTypes';
import { errorText } from '../../shared/errorText';
import styles from './RowProperties.module.css';
import { configureRowProperty, renameRowProperty } from './rowSchemaActions';

/**
 * Taken from the cell itself, so the props that are only handed through keep matching what it
 * accepts.
 */
type CellProps = ComponentProps<typeof EditableCell>;

interface PropertyLineProps {
  name: string;
  property: SchemaProperty;
  /** All of the row's: a button sets another one. */
  properties: readonly SchemaProperty[];
  row: DatabaseRow;
  databaseId: string;
  /**
   * Makes the value inert and takes the rename and delete buttons away; the comments button stays
   * usable.
   */
  isLocked: boolean;
  isEditing: boolean;
  mark: CellProps['mark'];
  actions: CellProps['actions'];
  /**
   * May reject: the line catches it and shows the message, so the parent need not report the
   * failure.
   */
  onDelete: () => Promise<void>;
  commentCount: number;
  onOpenComments: NonNullable<CellProps['onOpenCellComments']>;
  onEditProperty: CellProps['onEditProperty'];
}

/** One property of the row: its name, and its value in the same editor as in a table. */
export function PropertyLine({
  name,
  property,
  properties,
  row,
  databaseId,
  isLocked,
  isEditing,
  mark,
  actions,
  onDelete,
  commentCount,
  onOpenComments,
  onEditProperty,
}: PropertyLineProps) {
  const { showNotification } = useNotification();
  const [isRenaming, setRenaming] = useState(false);
  const [isAskingToDelete, setAskingToDelete] = useState(false);
  const renameButton = useRef<HTMLButtonElement>(null);

  // The same object names the button and tells the parent which thread to open, so label and
  // thread belong together.
  const comments = cellCommentsOf(row, property, databaseId, commentCount);

  // Resolves to false after a caught error, which is also shown, or when the work itself gives
  // false, which is not. Any other result is success, including the undefined of a finished
  // rename. The cell gets this boolean back when it changes the property's options.
  const attempt = async (work: () => Promise<unknown>, failure: string) => {
    try {
      return (await work()) !== false;
    } catch (error) {
      showNotification({ message: errorText(error, failure) });
      return false;
    }
  };

  return (
    <div className={cx('database-row-property-item', styles.line)}>
      <dt className={cx('database-row-property-label', styles.label)}>
        {isRenaming ? (
          <RenameField
            name={name}
            onDone={(next) => {
              setRenaming(false);
              // The form is still mounted here, as the state change has not been rendered yet. If
              // it holds the focus, as after Enter or Escape, the focus moves to the pencil button
              // before the form goes. If leaving the field ended the renaming, the focus is
              // already elsewhere and stays there.
              if (document.activeElement?.closest(`.${styles.rename}`)) renameButton.current?.focus();
              // Null from Escape, an empty name and an unchanged one close the form without a
              // request.
              if (next && next !== name) {
                void attempt(() => renameRowProperty(databaseId, property, next), 'Failed to rename property.');
              }
            }}
          />
        ) : (
          <>
            <PropertyTypeIcon type={property.property_type} />
            {name}
          </>
        )}
      </dt>
      <dd
        className={cx(
          'database-row-property-value notion-db-cell',
          mark?.state === 'failed' && 'is-save-failed',
          styles.value,
        )}
        inert={isLocked}
        {...keepsKeys}
        onKeyDown={(event) => copyValue(event, row, property, showNotification)}
      >
        <EditableCell
          actions={actions}
          mark={mark}
          row={row}
          property={property}
          isEditing={isEditing}
          databaseId={databaseId}
          schema={() => properties}
          onPropertyConfigUpdate={(_propertyId, config, added) =>
            attempt(
              () => configureRowProperty(databaseId, property, config, added),
              'Failed to update property options',
            )
          }
          onEditProperty={onEditProperty}
          isOnRowPage
        />
      </dd>
      <dd className={cx('database-row-property-actions', styles.actions)}>
        <Action
          label={commentsButtonName(comments)}
          className={cx(commentCount > 0 && 'has-comments')}
          onClick={() => onOpenComments(comments)}
        >
          <MessageSquare aria-hidden />
          {commentCount > 0 && commentCount}
        </Action>
        {!isLocked && !property.row_local_fallback && (
          <>
            <Action ref={renameButton} label={`Rename ${name} property`} onClick={() => setRenaming(true)}>
              <Pencil aria-hidden />
            </Action>
            <Action label={`Delete ${name} property`} onClick={() => setAskingToDelete(true)}>
              <Trash2 aria-hidden />
            </Action>
            {isAskingToDelete && (
              <DeletePropertyDialog
                databaseId={databaseId}
                property={property}
                properties={properties}
                onClose={() => setAskingToDelete(false)}
                onConfirm={() => {
                  // The dialog gives the focus back first, so that the deletion can move it on.
                  flushSync(() => setAskingToDelete(false));
                  // Starts after the confirm handler has returned, on a tree that no longer holds
                  // the dialog. A failed deletion ends as a notification, and the line stays.
                  queueMicrotask(() => void attempt(onDelete, 'Failed to delete property.'));
                }}
              />
            )}
          </>
        )}
      </dd>
    </div>
  );
}

/**
 * Edits a copy of the name and reports one result: the trimmed text on submit or when the focus
 * leaves the whole form, null on Escape. Moving from the input to the save button stays inside the
 * form and does not finish. A text of " Due " is reported as "Due"; whether that is a change is
 * for the caller to decide.
 */
function RenameField({ name, onDone }: { name: string; onDone: (name: string | null) => void }) {
  const [text, setText] = useState(name);
  const isDone = useRef(false);
  // Moving the focus away afterwards must not finish a second time.
  const finish = (next: string | null) => {
    if (isDone.current) return;
    // Set before the call, because `onDone` may move the focus at once, and the blur then comes
    // back in here while the first call is still running. State would not have changed by then;
    // the ref has.
    isDone.current = true;
    onDone(next);
  };
  return (
    <form
      className={styles.rename}
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would load a page.
        event.preventDefault();
        finish(text.trim());
      }}
      onBlur={({ currentTarget, relatedTarget }) => !currentTarget.contains(relatedTarget) && finish(text.trim())}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        // Escape gives up the renaming only; the handlers of enclosing elements do not get to see
        // it.
        event.stopPropagation();
        finish(null);
      }}
    >
      <input
        aria-label="Rename property"
        // biome-ignore lint/a11y/noAutofocus: it takes the place of the name that is to be changed
        autoFocus
        value={text}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setText(event.target.value)}
      />
      <Action type="submit" label="Save property name">
        <Check aria-hidden />
      </Action>
    </form>
  );
}

/**
 * The label is both the accessible name and the tooltip, as the content is an icon, at most with a
 * number. The remaining props come last, so they can replace the defaults and carry a `ref`;
 * `className` is taken out first so that it adds to the button's style instead of replacing it.
 */
function Action({ label, className, ...props }: ButtonProps & { label: string }) {
  return (
    <Button
      variant="ghost"
      size="icon"
      className={cx(styles.action, className)}
      aria-label={label}
      title={label}
      {...props}
    />
  );
}
