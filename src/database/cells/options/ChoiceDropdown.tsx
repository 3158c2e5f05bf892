import { Search } from 'lucide-react';
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { containPresses, cx, Floating, focusNeighbor, isTouchFirst, leavesByTab } from '../../../kit';
import popup from '../../../kit/popup.module.css';
import { optionDropdownPlacement, optionDropdownWidth } from './optionPlacement';
import styles from './options.module.css';
import type { ChoiceDropdownHost } from './useChoiceTrigger';

interface ChoiceDropdownProps extends ChoiceDropdownHost {
  searchLabel: string;
  query: string;
  onQueryChange: (query: string) => void;
  /** Takes Enter after a search. Without it, Enter does what Tab does. */
  onEnter?: () => void;
  /** Chooses what the search means: what is called so, or the only one left. False when there is none. */
  chooseTyped: () => boolean;
  /** Somebody has pressed something beside the list. */
  onLeave?: () => void;
  /** Elements with `data-choice` are reached with the arrow keys. */
  children: ReactNode;
}

/** In a list of several, one more is looked for, and Enter on a chosen one would take it away. */
const ONLY_CHOICE = '[role="listbox"]:not([aria-multiselectable="true"]) [aria-selected="true"]';

const UNCHOSEN = '[data-choice]:not([aria-selected="true"])';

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

/** A searched list under a value. It stands at the end of the document; presses and keys in it go no further. */
export function ChoiceDropdown({
  anchor,
  searchLabel,
  query,
  onQueryChange,
  focusSearch,
  onEnter,
  chooseTyped,
  onLeave,
  onClose,
  onLeadOn,
  children,
}: ChoiceDropdownProps) {
  const searchField = useRef<HTMLInputElement>(null);
  const width = optionDropdownWidth(useWidthOf(anchor));

  const takeFocus = (surface: HTMLElement) =>
    (focusSearch || !isTouchFirst() ? searchField.current : surface)?.focus({ preventScroll: true });
  const onOutsidePress = ({ pointerType }: PointerEvent) => {
    if (query.trim() !== '') chooseTyped();
    onLeave?.();
    // A mouse goes from value to value, and leads the focus on.
    onClose(pointerType === 'touch');
  };

  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    event.stopPropagation();
    // A question over the list answers its own keys.
    if (!(event.target instanceof Node && event.currentTarget.contains(event.target))) return;
    if ((event.key === 'Tab' || event.key === 'Enter') && event.target === searchField.current) {
      if (event.key === 'Enter' && onEnter && query.trim() !== '') return onEnter();
      // As in a field of text, the key stores what was typed and leads on. It never leads to what removes something.
      if (query.trim() === '' || chooseTyped()) return onLeadOn(event);
      event.preventDefault();
      event.currentTarget.querySelector<HTMLElement>(UNCHOSEN)?.focus();
    } else if (event.key === 'Escape' || leavesByTab(event)) {
      event.preventDefault();
      onClose();
    }
    if (event.target instanceof HTMLSelectElement || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return;
    event.preventDefault();
    const choices = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-choice]')];
    const isDown = event.key === 'ArrowDown';
    const place = choices.findIndex((choice) => choice === document.activeElement);
    const chosen = isDown && place < 0 && !query && event.currentTarget.querySelector<HTMLElement>(ONLY_CHOICE);
    if (!isDown && place === 0) searchField.current?.focus();
    else if (chosen) chosen.focus();
    else focusNeighbor(choices, isDown ? 1 : -1);
  };

  return (
    <Floating
      anchor={anchor}
      placement={optionDropdownPlacement(window.innerHeight)}
      onPlaced={takeFocus}
      opener={anchor}
      onOutsidePress={onOutsidePress}
      className={cx('notion-property-dropdown', popup.surface, styles.dropdown)}
      style={{ width }}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      {...containPresses}
    >
      <label className={styles.search}>
        <Search aria-hidden />
        <input
          ref={searchField}
          type="text"
          placeholder={searchLabel}
          aria-label={searchLabel}
          value={query}
          onChange={(event) => onQueryChange(event.target.value)}
        />
      </label>
      {children}
    </Floating>
  );
}

/** Reached with Shift+Tab from the options: neither Tab nor Down and Enter in the search may clear the value. */
export function ClearChoice({ onClear }: { onClear: () => void }) {
  return (
    <button type="button" className={cx(popup.line, styles.quiet)} onClick={onClear}>
      Clear
    </button>
  );
}
