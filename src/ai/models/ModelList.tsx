/*
 * Draws the options of the model picker as a listbox grouped by provider, or a notice when there
 * are none. It keeps no state: the highlighted index and the selected model come in as props, and
 * mouse moves and clicks go back through callbacks. Indexes count through the whole options array,
 * across groups, in the row ids as well as in the highlight.
 */
import { Check } from 'lucide-react';
import { hasModelId, type PickerOption } from './pickerOptions';
import { findProvider } from './providers';
import styles from './UniversalModelSelector.module.css';

/**
 * If no provider is found the colour is undefined, and the badge inherits its colour.
 */
export function ProviderBadge({ option }: { option: PickerOption }) {
  return (
    <span className={styles.badge} style={{ color: findProvider(option.provider)?.color }}>
      <span>{option.providerLabel}</span>
    </span>
  );
}

/**
 * List id "models" and index 3 give "models-3".
 */
export const rowIdOf = (listId: string, index: number): string => `${listId}-${index}`;

interface ModelListProps {
  id: string;
  /** Each provider's options stand together. */
  options: readonly PickerOption[];
  /** How many there are without the search. */
  total: number;
  isSearching: boolean;
  selectedModel: string | undefined;
  highlighted: number;
  onHighlight: (index: number) => void;
  onChoose: (option: PickerOption) => void;
}

export function ModelList(props: ModelListProps) {
  const { id, options, total, isSearching, selectedModel, highlighted, onHighlight, onChoose } = props;
  if (options.length === 0) {
    return (
      <div id={id} className={styles.empty} role="status">
        <strong>No models found</strong>
        {isSearching ? 'Try a different search term' : 'No models available'}
      </div>
    );
  }

  // A group starts where the provider differs from that of the option before; index 0 has none
  // before it and starts one too. Providers a, a, b give starts 0 and 2. The filter collects all
  // rows of a provider, so if its options did not stand together, they would be drawn more than
  // once.
  const groups = options.flatMap((first, start) =>
    options[start - 1]?.provider === first.provider
      ? []
      : [{ first, start, rows: options.filter(({ provider }) => provider === first.provider) }],
  );

  // The `|| undefined` removes data-highlighted from other rows; React would write false out as
  // "false", and a selector for the bare attribute would still match.
  const row = (option: PickerOption, index: number) => (
    <button
      key={option.searchValue}
      id={rowIdOf(id, index)}
      type="button"
      role="option"
      tabIndex={-1}
      className={styles.row}
      aria-selected={hasModelId(option, selectedModel)}
      data-highlighted={index === highlighted || undefined}
      onMouseMove={() => onHighlight(index)}
      onClick={() => onChoose(option)}
    >
      <span>
        {option.displayLabel}
        {option.searchValue !== option.displayLabel && <small>{option.searchValue}</small>}
      </span>
      {hasModelId(option, selectedModel) && <Check aria-hidden />}
    </button>
  );

  // start + offset restores the index in options: the second row of a group that starts at 2 is 3.
  // A lone provider gets a header only during a search. The footer reads "5 of 40 models" when
  // options are filtered out, and otherwise counts the providers.
  return (
    <>
      <div id={id} role="listbox" aria-label="AI models" className={styles.list} tabIndex={-1}>
        {groups.map(({ first, start, rows }) => (
          <fieldset key={first.provider} aria-label={first.providerLabel}>
            {(isSearching || groups.length > 1) && (
              <div className={styles.groupHeader} aria-hidden>
                <ProviderBadge option={first} /> ({rows.length})
              </div>
            )}
            {rows.map((option, offset) => row(option, start + offset))}
          </fieldset>
        ))}
      </div>
      <div className={styles.footer}>
        <span>
          {options.length === total
            ? `${total} models across ${groups.length} providers`
            : `${options.length} of ${total} models`}
        </span>
        <span className={styles.keys} aria-hidden>
          <kbd>↑↓</kbd> Navigate <kbd>↵</kbd> Select <kbd>Esc</kbd> Close
        </span>
      </div>
    </>
  );
}
