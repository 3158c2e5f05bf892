import { dequal } from 'dequal';
import { Maximize2, Pencil } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, memo, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTextDraft } from '../../data/autosave/useTextDraft';
import { cx } from '../../kit';
import type { DatabaseRow } from '../../shared/databaseTypes';
import type { CellInputRef, OpenRow } from '../session/cells/cellProps';
import { pressAtRest, pressInField, restAfterNewRow } from './restingFocus';
import styles from './TitleCell.module.css';
import { fieldHandlers, goToEnd } from './valueField';

interface TitleCellProps {
  row: DatabaseRow;
  value: string;
  onUpdateName: (name: string) => void;
  /** What is typed, before it is saved. */
  onTypeName?: (name: string) => void;
  /** Escape was pressed: what was typed is not saved. */
  onCancel?: (event: KeyboardEvent) => void;
  onRowClick: OpenRow;
  /** The row was just made here. */
  isNew?: boolean;
  /** Given when the table decides which cell is edited. */
  isEditing?: boolean;
  editInputRef?: CellInputRef | null;
  onStartEdit?: () => void;
  onFinishEdit?: () => void;
}

const PLACEHOLDER = 'New Task';
const UNTITLED = new Set(['', PLACEHOLDER, 'New page', 'Untitled']);

/** Things in a row that do something of their own when pressed. */
const OWN_ACTION = '.open-page-btn, .notion-row-checkbox, input, button, a, [contenteditable="true"]';

function TitleCellView({
  row,
  value,
  onUpdateName,
  onTypeName,
  onCancel,
  onRowClick,
  isNew = false,
  isEditing,
  editInputRef,
  onStartEdit,
  onFinishEdit,
}: TitleCellProps) {
  const startText = isNew && UNTITLED.has(value) ? '' : value;
  const [isEditingHere, setIsEditingHere] = useState(false);
  const input = useRef<HTMLInputElement>(null);
  // The name of a new row may still arrive from its template. Typing replaces it, whether it begins before that or after.
  const draft = useTextDraft(startText, input, { onMerge: onTypeName, isReplacing: isNew });
  const text = draft.text ?? startText;
  const [isActive, setIsActive] = useState(false);
  const startedFor = useRef<string | null>(null);
  const isCanceled = useRef(false);
  const isFirstEdit = useRef(isNew);
  const isOpen = isEditing ?? isEditingHere;

  const start = () => {
    if (isEditing === undefined) setIsEditingHere(true);
    else onStartEdit?.();
  };
  const finish = () => {
    isFirstEdit.current = false;
    if (isEditing === undefined) setIsEditingHere(false);
    else onFinishEdit?.();
  };

  if (!isOpen && draft.text !== null) draft.close();
  // The browser does not report that the focus leaves a name which its field replaces.
  if (isOpen && isActive) setIsActive(false);

  const opensByItself = isNew && row.id !== '' && UNTITLED.has(value) && !isOpen;
  useEffect(() => {
    const wasOpen = startedFor.current === row.id;
    if (isOpen || opensByItself) startedFor.current = row.id;
    if (opensByItself && !wasOpen) start();
  });

  useLayoutEffect(() => {
    const field = input.current;
    if (!isOpen || !field) return;
    isCanceled.current = false;
    if (editInputRef) editInputRef.current = field;
    field.focus({ preventScroll: true });
    goToEnd(field);
    return () => {
      if (editInputRef?.current === field) editInputRef.current = null;
    };
  }, [isOpen, editInputRef]);

  if (isOpen) {
    const commit = () => {
      if (text !== value && !isCanceled.current) onUpdateName(text);
      finish();
    };
    return (
      <input
        {...fieldHandlers}
        ref={input}
        className={cx('title-cell-input', styles.input)}
        aria-label="Name"
        placeholder={PLACEHOLDER}
        value={text}
        onFocus={() => draft.open()}
        onChange={(event) => {
          event.stopPropagation();
          draft.type(event.target.value);
          onTypeName?.(event.target.value);
        }}
        onClick={(event) => event.stopPropagation()}
        onBlur={commit}
        onKeyDown={(event) => {
          if (event.key !== 'Tab') event.stopPropagation();
          const isAdding = event.key === 'Enter' && isFirstEdit.current;
          const end = () => {
            if (event.key === 'Enter') return event.currentTarget.blur();
            draft.close();
            isCanceled.current = true;
            onCancel?.(event);
            finish();
          };
          pressInField(event, end, isAdding ? restAfterNewRow(event.currentTarget) : undefined);
        }}
      />
    );
  }

  const open = (event: MouseEvent | KeyboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onRowClick(event, row);
  };
  const name = value || 'Untitled';
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the name inside is the button; this only widens where it can be pressed
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div
      className={styles.cell}
      onClick={(event) => {
        if (event.target instanceof Element && !event.target.closest(OWN_ACTION)) open(event);
      }}
      // Of a pointer that rests where a field was replaced by this, React reports no entering. Below a finger, the buttons
      // would take the tap that opens the row.
      onPointerOver={({ pointerType }) => setIsActive(pointerType !== 'touch')}
      onPointerLeave={() => setIsActive(false)}
      onFocus={({ target }) => target.matches(':focus-visible') && setIsActive(true)}
      onBlur={({ currentTarget, relatedTarget }) => {
        setIsActive(currentTarget.contains(relatedTarget) || currentTarget.matches(':hover'));
      }}
    >
      {/* biome-ignore lint/a11y/useSemanticElements: a button element would count as an action of its own */}
      <div
        role="button"
        tabIndex={0}
        data-once
        className={cx('title-cell-name', styles.name, value === '' && styles.placeholder)}
        onKeyDown={(event) =>
          pressAtRest(
            event,
            (effect) => {
              start();
              if (effect === 'begin') queueMicrotask(() => input.current?.select());
            },
            () => open(event),
          )
        }
      >
        {value || PLACEHOLDER}
      </div>
      {isActive && (
        <div className={styles.actions}>
          <button
            type="button"
            className={cx('edit-name-btn', styles.action)}
            title={`Rename ${name}`}
            aria-label={`Rename ${name}`}
            onMouseDown={(event) => event.stopPropagation()}
            onClick={(event) => {
              event.stopPropagation();
              start();
            }}
          >
            <Pencil size={14} aria-hidden />
          </button>
          <button
            type="button"
            className={cx('open-page-btn', styles.action)}
            title={`Open ${name} as page`}
            aria-label={`Open ${name} as page`}
            onClick={open}
          >
            <Maximize2 size={14} aria-hidden />
          </button>
        </div>
      )}
    </div>
  );
}

/** The name of a row: edited in place, and the way to its page. */
export const TitleCell = memo(
  TitleCellView,
  (before, after) =>
    before.row.id === after.row.id &&
    before.value === after.value &&
    before.isNew === after.isNew &&
    before.isEditing === after.isEditing &&
    before.editInputRef === after.editInputRef &&
    before.onStartEdit === after.onStartEdit &&
    before.onFinishEdit === after.onFinishEdit &&
    dequal(before.onUpdateName, after.onUpdateName) &&
    dequal(before.onRowClick, after.onRowClick),
);
