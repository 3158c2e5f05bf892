/*
 * Shows the options of a select property in a surface that is rendered into the body and placed by
 * its anchor. The search text narrows the options, and when none match it is offered to
 * OptionCreator as a new one. Choosing, creating and clearing go through the list object and then
 * close the dropdown. The tools beside the options get no way to close it.
 */
import { Search } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { cx, useAnchoredPlacement, useOutsidePress } from '../../../kit';
import { focusNeighbour, isTouchFirst, leavesByTab } from '../../controls/properties';
import { OptionChoice, OptionTools } from './OptionChoice';
import { OptionCreator } from './OptionCreator';
import { optionDropdownPlacement, optionDropdownWidth } from './optionPlacement';
import styles from './options.module.css';
import { resolveSelectOption, resolveSelectOptions } from './optionValues';
import type { OptionHost, OptionList } from './useOptionList';

interface OptionDropdownProps {
  anchor: RefObject<HTMLElement | null>;
  host: OptionHost;
  list: OptionList;
  /** Opened by a key: what is typed next is searched for. */
  focusSearch: boolean;
  /**
   * Called without an argument after a choice, Escape or Tab, and with false after a press
   * outside, so that focus isn't pulled back from what was pressed.
   */
  onClose: (returnFocus?: boolean) => void;
}

/**
 * Gives 0 on the first render, as the width can be read only once the element is laid out. The
 * layout effect corrects it before the browser paints; after that, a resize of the window measures
 * again.
 */
function useWidthOf(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  const measure = useCallback(() => setWidth(element.current?.offsetWidth ?? 0), [element]);
  useLayoutEffect(measure, [measure]);
  useEffect(() => {
    window.addEventListener('resize', measure);
    return () => window.removeEventListener('resize', measure);
  }, [measure]);
  return width;
}

/** The options of a property: to search and choose, to create, and to put in order. */
export function OptionDropdown({ anchor, host, list, focusSearch, onClose }: OptionDropdownProps) {
  const { property, value } = host;
  const name = property.property_name || property.name || 'Property';
  const [query, setQuery] = useState('');
  const surface = useRef<HTMLDivElement | null>(null);
  const searchField = useRef<HTMLInputElement>(null);
  const width = optionDropdownWidth(useWidthOf(anchor));
  const placement = useAnchoredPlacement(true, anchor, optionDropdownPlacement(window.innerHeight));
  useOutsidePress([anchor, surface], () => onClose(false));

  // A surface without a place yet is hidden and takes no focus.
  const isPlaced = placement.style.visibility !== 'hidden';
  // On touch devices the surface itself takes the focus, so the on-screen keyboard stays shut,
  // unless a key opened the dropdown. The effect runs again when the place is known, and
  // preventScroll keeps the page from jumping.
  useLayoutEffect(() => {
    const target = focusSearch || !isTouchFirst() ? searchField.current : surface.current;
    if (isPlaced) target?.focus({ preventScroll: true });
  }, [isPlaced, focusSearch]);

  // An array in both cases: a single value that resolves to null leaves it empty, and the Clear
  // button is then not shown.
  const chosen = list.isMultiple
    ? resolveSelectOptions(value, list.options)
    : [resolveSelectOption(value, list.options)].filter((option) => option !== null);
  // An empty search keeps every option, since any name includes the empty text. Typing " UR "
  // becomes "ur" and finds Urgent.
  const wanted = query.trim().toLowerCase();
  const shown = list.options.filter((option) => option.name.toLowerCase().includes(wanted));

  // The work is started before closing but not awaited, so a slow save doesn't hold the dropdown
  // open.
  const finish = (work: () => unknown) => {
    work();
    onClose();
  };

  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    // React events bubble through a portal to the component's parents, so without this a key
    // pressed here would also reach their handlers.
    event.stopPropagation();
    if (event.key === 'Escape' || leavesByTab(event)) {
      event.preventDefault();
      onClose();
    }
    // A select element needs the arrow keys to change its own value.
    if (event.target instanceof HTMLSelectElement || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return;
    event.preventDefault();
    // Collected at each press, because searching changes which choices exist. Clear comes first
    // when it is shown, and going up from the first choice leads back to the search field.
    const choices = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-choice]')];
    const isLeavingUp = event.key === 'ArrowUp' && document.activeElement === choices[0];
    if (isLeavingUp) searchField.current?.focus();
    else focusNeighbour(choices, event.key === 'ArrowDown' ? 1 : -1);
  };

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: presses and keys inside the surface stay away from what it hangs under
    <div
      ref={(element) => {
        // Outside presses and focus go by this ref, positioning by the other, so both must get the
        // same element.
        surface.current = element;
        placement.ref(element);
      }}
      className={cx('notion-property-dropdown', styles.dropdown)}
      style={{ ...placement.style, width }}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      onClick={(event) => event.stopPropagation()}
      onPointerDown={(event) => event.stopPropagation()}
      onMouseDown={(event) => event.stopPropagation()}
    >
      <label className={styles.search}>
        <Search aria-hidden />
        <input
          ref={searchField}
          type="text"
          placeholder="Search options..."
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
      </label>
      <div className={styles.scroller}>
        {chosen.length > 0 && (
          <button
            type="button"
            data-choice
            className={cx(styles.line, styles.quiet)}
            onClick={() => finish(list.clear)}
          >
            Clear
          </button>
        )}
        <div className={styles.options}>
          {/* Controls are no part of a list box, so each option's stand beside it, in the same line of the grid. */}
          <div
            className={styles.group}
            role="listbox"
            aria-label={`${name} options`}
            aria-multiselectable={list.isMultiple}
          >
            {shown.map((option, index) => (
              <OptionChoice
                key={option.id}
                option={option}
                line={index + 1}
                isChosen={chosen.some((entry) => entry.name === option.name)}
                onChoose={() => finish(() => list.choose({ ...option }))}
              />
            ))}
          </div>
          {list.canManage && (
            <div className={styles.group}>
              {shown.map((option, index) => (
                <OptionTools key={option.id} option={option} line={index + 1} list={list} />
              ))}
            </div>
          )}
        </div>
        {shown.length === 0 && <p className={styles.nothing}>{wanted ? 'No matching options' : 'No options yet'}</p>}
      </div>
      <OptionCreator
        suggestion={shown.length === 0 ? query.trim() : ''}
        onCreate={(text) => finish(() => list.create(text))}
      />
    </div>,
    document.body,
  );
}
