import {
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useCallback,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react';
import { cx, Floating, isTouchFirst, leavesByTab, useOutsidePress } from '../../../kit';
import { endPress } from '../../../kit/hand/secondPress';
import type { DateValue } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { toDateInputValue } from '../../engine/values/format';
import { DatePanel } from './DatePanel';
import { datePopoverProps, isInDatePopover } from './datePopover';
import styles from './dates.module.css';
import { useDateDraft } from './useDateDraft';

/** What the editor knows of an event that ended an edit: enough for a caller that tests where the focus went. */
type LeaveEvent = Pick<FocusEvent, 'target' | 'relatedTarget'> | PointerEvent;

export interface DatabaseDateEditorProps {
  /** A date value, a start text, or empty. */
  value: unknown;
  /** The settings of the date property. */
  config?: unknown;
  /** A date can do without its time: at midnight, it means the day alone. */
  isTimeOptional?: boolean;
  /** Gets the whole value after each change: the empty text while no day is chosen. Store it as it is. */
  onChange: (value: DateValue | '') => void;
  showReminder?: boolean;
  showRecurrence?: boolean;
  className?: string;
  /** A button with a floating panel, or the panel where it stands. */
  presentation?: 'popover' | 'inline';
  id?: string;
  /** Places the popover; the editor itself otherwise. */
  anchorRef?: RefObject<HTMLElement | null> | null;
  /** Receives the date's text field. */
  inputRef?: { current: HTMLElement | null } | null;
  onFocus?: () => void;
  /** The focus has left every surface of the editor. */
  onBlur?: (event: LeaveEvent) => void;
  /** Keys in the button and the text field, and in the open popover Escape anywhere and Tab past its ends. */
  onKeyDown?: (event: KeyboardEvent<HTMLElement> | globalThis.KeyboardEvent) => void;
  /** Opens at once. */
  focusOnMount?: boolean;
  /** Tab leaves the popover from its text field already. */
  isTabLeaving?: boolean;
}

const PLACE = { margin: 8, gap: 8 };

/** Edits a date: its day, its time, what reminds of it and how it repeats. It reports, and stores nothing. */
export function DatabaseDateEditor({
  value,
  config: storedConfig = null,
  isTimeOptional = false,
  onChange,
  showReminder = true,
  showRecurrence = true,
  className = '',
  presentation = 'popover',
  id: givenId,
  anchorRef = null,
  inputRef = null,
  onFocus,
  onBlur,
  onKeyDown,
  focusOnMount = false,
  isTabLeaving = false,
}: DatabaseDateEditorProps) {
  const ownId = useId();
  const id = givenId ?? ownId;
  const isInline = presentation === 'inline';
  const { config, draft, change } = useDateDraft(value, storedConfig, onChange);
  const [isOpen, setOpen] = useState(focusOnMount);
  const root = useRef<HTMLDivElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  const field = useRef<HTMLInputElement | null>(null);

  const latest = useRef({ onFocus, onBlur, onKeyDown });
  useEffect(() => {
    latest.current = { onFocus, onBlur, onKeyDown };
  });

  const isInside = useCallback(
    (target: EventTarget | null) =>
      isInDatePopover(target) || (target instanceof Node && (root.current?.contains(target) ?? false)),
    [],
  );

  /** Whoever leaves a text that is no date is told first, and drops it by leaving again. */
  const holdsUnreadText = useCallback(
    () => field.current?.validity.customError === true && field.current.getAttribute('aria-invalid') !== 'true',
    [],
  );

  /** The focus may pass through the document on its way from one surface to another, so the test waits for a frame. */
  const leaveFrame = useRef(0);
  const testLeaving = useCallback(
    (event: LeaveEvent) => {
      cancelAnimationFrame(leaveFrame.current);
      leaveFrame.current = requestAnimationFrame(() => {
        if (!isInside(document.activeElement)) latest.current.onBlur?.(event);
      });
    },
    [isInside],
  );
  useEffect(() => () => cancelAnimationFrame(leaveFrame.current), []);

  useEffect(() => {
    if (focusOnMount) latest.current.onFocus?.();
  }, [focusOnMount]);

  const takeFocus = (panel: HTMLElement) => {
    if (isTouchFirst()) {
      panel.focus({ preventScroll: true });
    } else {
      field.current?.focus();
      field.current?.select();
    }
  };

  const closeByEscape = useCallback((event: KeyboardEvent<HTMLElement> | globalThis.KeyboardEvent) => {
    setOpen(false);
    trigger.current?.focus({ preventScroll: true });
    latest.current.onKeyDown?.(event);
  }, []);

  const surface = useOutsidePress(
    (event) => {
      const isHeld = holdsUnreadText();
      // Its text is read when the focus leaves it, and a field that is gone loses no focus.
      field.current?.blur();
      // The press that shows the message must not open another cell in place of this one.
      if (isHeld) return endPress();
      setOpen(false);
      testLeaving(event);
    },
    { isOpen: isOpen && !isInline },
  );
  useEffect(() => {
    if (!isOpen || isInline) return;
    const onEscape = (event: globalThis.KeyboardEvent) => {
      if (event.key === 'Escape') closeByEscape(event);
    };
    document.addEventListener('keydown', onEscape);
    return () => document.removeEventListener('keydown', onEscape);
  }, [isOpen, isInline, closeByEscape]);

  const onPanelKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'Escape' && !isInline) {
      event.stopPropagation();
      closeByEscape(event);
      return;
    }
    if (event.key === 'Tab' && !isInline) {
      // The popover stands at the end of the document: Tab goes on from where it was opened.
      const isLeaving = leavesByTab(event) || (isTabLeaving && event.target === field.current);
      if (isLeaving && holdsUnreadText()) event.preventDefault();
      else if (isLeaving) {
        trigger.current?.focus({ preventScroll: true });
        onKeyDown?.(event);
      }
      event.stopPropagation();
      return;
    }
    if (event.target === field.current) {
      if (event.key === 'ArrowDown') {
        event.preventDefault();
        event.stopPropagation();
        event.currentTarget.querySelector<HTMLElement>('[data-day][tabindex="0"]')?.focus();
      } else onKeyDown?.(event);
      return;
    }
    // Keys inside the panel must not reach the table's cell navigation.
    event.stopPropagation();
  };

  const content = (
    <DatePanel
      id={id}
      inputId={isInline ? id : `${id}-input`}
      draft={draft}
      config={config}
      isTimeOptional={isTimeOptional}
      value={value}
      onChange={change}
      showReminder={showReminder}
      showRecurrence={showRecurrence}
      inputRef={(element) => {
        field.current = element;
        if (inputRef) inputRef.current = element;
      }}
    />
  );
  const panelProps = {
    role: 'dialog',
    'aria-label': 'Date editor',
    onKeyDown: onPanelKeyDown,
    onMouseDown: keepFocus,
    ...datePopoverProps,
  };
  const rootProps = {
    className: cx(styles.editor, className),
    onBlur: (event: FocusEvent) => {
      if (!isInside(event.relatedTarget) && !holdsUnreadText()) testLeaving(event);
    },
  };

  if (isInline) {
    return (
      <fieldset {...rootProps} aria-label="Date">
        <div ref={root} className={styles.inlinePanel} {...panelProps}>
          {content}
        </div>
      </fieldset>
    );
  }

  return (
    <div ref={root} {...rootProps} {...surface}>
      <button
        ref={trigger}
        type="button"
        className={styles.trigger}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => {
          setOpen(true);
          onFocus?.();
        }}
        onKeyDown={onKeyDown}
      >
        {toDateInputValue(draft.start, config, ON_DEVICE) || 'Select date'}
      </button>
      {isOpen && (
        <Floating
          anchor={anchorRef ?? root}
          placement={PLACE}
          onPlaced={takeFocus}
          tabIndex={-1}
          className={styles.popover}
          {...panelProps}
        >
          {content}
        </Floating>
      )}
    </div>
  );
}

/** A press on a button leaves the focus where it is, so that typing can go on. */
function keepFocus(event: MouseEvent): void {
  const isField = event.target instanceof Element && event.target.closest('input, select, textarea, option');
  if (!isField) event.preventDefault();
}
