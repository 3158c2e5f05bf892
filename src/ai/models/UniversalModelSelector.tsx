/*
 * Renders a text field that acts as a combobox over a list of models, with the matches in a
 * floating list. The models pass through buildPickerOptions and then filterPickerOptions, so the
 * list follows the typed query. Focus stays in the field while the list is used: the arrow keys
 * only move an index, which is tied to a row through the ids of rowIdOf. A pick is reported
 * through onSelectModel, and the selection itself belongs to the parent and comes back as props.
 */
import { Search, X } from 'lucide-react';
import { type KeyboardEvent, useId, useMemo, useRef, useState } from 'react';
import type { ModelOption } from '../../core/models';
import { cx, Floating, Input } from '../../kit';
import { ModelList, ProviderBadge, rowIdOf } from './ModelList';
import { buildPickerOptions, filterPickerOptions, findSelectedModel, type PickerOption } from './pickerOptions';
import styles from './UniversalModelSelector.module.css';

export interface UniversalModelSelectorProps {
  models?: readonly ModelOption[];
  /**
   * The `value` or the `id` of a model. One that matches no option counts as no selection.
   */
  selectedModel?: string;
  selectedProvider?: string;
  onSelectModel?: (option: PickerOption) => void;
  disabled?: boolean;
  className?: string;
  /**
   * 'compact' drops the line with the selection and the hint, and uses shorter texts.
   */
  variant?: 'full' | 'compact';
}

/**
 * One shared array, because a `[]` written as the default would be new on each render and make
 * both memos below recompute.
 */
const NO_MODELS: readonly ModelOption[] = [];
const PLACEMENT = { enough: 400, maxHeight: 384 };

/** A search field over the models of all providers. */
export function UniversalModelSelector({
  models = NO_MODELS,
  selectedModel,
  selectedProvider,
  onSelectModel,
  disabled = false,
  className,
  variant = 'full',
}: UniversalModelSelectorProps) {
  const [query, setQuery] = useState('');
  const [isOpen, setOpen] = useState(false);
  // An index into `shown`, not into `options`, so it means nothing once the query has changed.
  const [highlighted, setHighlighted] = useState(0);
  const field = useRef<HTMLInputElement>(null);
  // What had the focus before the field. It is null when no element of the page gave it up.
  const cameFrom = useRef<Element | null>(null);
  const listId = useId();

  const options = useMemo(() => buildPickerOptions(models), [models]);
  const shown = useMemo(() => filterPickerOptions(options, query), [options, query]);
  // Looked up in all options rather than in `shown`, so that a query which filters the selected
  // model out does not make it vanish from the placeholder.
  const selected = findSelectedModel(options, selectedModel, selectedProvider);
  const isFull = variant === 'full';
  // The field can become disabled while `isOpen` is still true, so the list and the ARIA
  // attributes go by both.
  const isListShown = isOpen && !disabled;

  const search = (text: string) => {
    // The text and the highlight change together: row 5 of the old matches may be another model,
    // or none, among the new ones.
    setQuery(text);
    setHighlighted(0);
  };

  const choose = (option: PickerOption) => {
    onSelectModel?.(option);
    setOpen(false);
    search('');
  };

  /** Whoever looked into the list goes on where they were, such as in the message. */
  const leave = () => {
    setOpen(false);
    search('');
    // The check passes over null. In that case the focus stays in the field, and ArrowDown or
    // Enter opens the list again.
    if (cameFrom.current instanceof HTMLElement) cameFrom.current.focus({ preventScroll: true });
  };

  const highlight = (index: number) => {
    // Stops at both ends instead of wrapping: with 3 rows, down from 2 gives min(3, 2) = 2. With
    // no rows the inner result is -1, and the outer max brings it back to 0.
    const next = Math.max(0, Math.min(index, shown.length - 1));
    setHighlighted(next);
    document.getElementById(rowIdOf(listId, next))?.scrollIntoView({ block: 'nearest' });
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // Undefined when nothing matches. Enter then does nothing, but as a handled key it still does
    // not submit a surrounding form.
    const option = shown[highlighted];
    // A closed list handles only the two keys that open it, so Escape goes on to whatever
    // surrounds the field.
    const actions: Record<string, () => void> = isOpen
      ? {
          ArrowDown: () => highlight(highlighted + 1),
          ArrowUp: () => highlight(highlighted - 1),
          Enter: () => option && choose(option),
          Escape: leave,
        }
      : { ArrowDown: () => setOpen(true), Enter: () => setOpen(true) };
    const action = actions[event.key];
    if (!action) return;
    // Reached only for keys with an action, so that typing and moving the caret keep their normal
    // effect.
    event.preventDefault();
    action();
  };

  const emptyText = isFull ? 'Search all AI models...' : 'Model';
  return (
    <div className={cx('universal-model-selector', `is-${variant}`, styles.root, styles[variant], className)}>
      <div className={styles.field}>
        <Search aria-hidden />
        <Input
          ref={field}
          role="combobox"
          className={cx('universal-model-selector-input', styles.input, selected && styles.hasSelection)}
          aria-label={isFull ? 'Search all AI models' : 'Select AI model'}
          aria-expanded={isListShown}
          aria-controls={isListShown ? listId : undefined}
          aria-activedescendant={isListShown && shown[highlighted] ? rowIdOf(listId, highlighted) : undefined}
          aria-autocomplete="list"
          autoComplete="off"
          spellCheck={false}
          placeholder={selected ? `${selected.providerLabel} • ${selected.displayLabel}` : emptyText}
          value={query}
          disabled={disabled}
          onChange={(event) => {
            search(event.target.value);
            setOpen(true);
          }}
          onFocus={({ relatedTarget }) => {
            cameFrom.current = relatedTarget;
            setOpen(true);
          }}
          onClick={() => setOpen(true)}
          onBlur={() => {
            // The typed text survives a blur; only the list closes and the highlight returns to
            // the first row.
            setOpen(false);
            setHighlighted(0);
          }}
          onKeyDown={onKeyDown}
        />
        {(query || isListShown) && (
          <button
            type="button"
            className={styles.clear}
            aria-label="Clear model search"
            tabIndex={-1}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => {
              // The mousedown was cancelled to keep the focus in the field until now. Otherwise
              // the blur would close the list and, with an empty query, remove this button before
              // its click arrived.
              search('');
              field.current?.blur();
            }}
          >
            <X aria-hidden />
          </button>
        )}
      </div>
      {isFull && selected && (
        // Hidden, not removed, so that what lies below does not move under the pointer when the list closes.
        <p className={styles.selection} style={{ visibility: query || isListShown ? 'hidden' : undefined }}>
          <ProviderBadge option={selected} />
          {selected.displayLabel}
        </p>
      )}
      {isFull && (
        <p className={styles.hint}>Search by model name, ID, or provider • {options.length} models available</p>
      )}
      {isListShown && (
        <Floating
          anchor={field}
          placement={PLACEMENT}
          className={cx('universal-model-selector-dropdown', styles.dropdown)}
          opener={() => field.current?.parentElement ?? null}
          onOutsidePress={() => setOpen(false)}
          // The field keeps the focus.
          onMouseDown={(event) => event.preventDefault()}
        >
          <ModelList
            id={listId}
            options={shown}
            total={options.length}
            isSearching={query !== ''}
            selectedModel={selectedModel}
            highlighted={highlighted}
            onHighlight={setHighlighted}
            onChoose={choose}
          />
        </Floating>
      )}
    </div>
  );
}
