/*
 * Shows the commands that match the query while the focus stays in the text. Keys are therefore
 * caught on the document, and the highlighted row is a matter of state instead of focus. Enter, a
 * press and the registered function all end in `choose`, which lets one choice through for as long
 * as the menu is mounted. The listener lives longer than a single drawing and reads the current
 * rows from a ref.
 */
import { useEffect, useId, useRef, useState } from 'react';
import { cx } from '../../kit/cx';
import { Floating } from '../../kit/Floating';
import popup from '../../kit/popup.module.css';
import { useChoiceInText } from '../../kit/useChoiceInText';
import { CommandIcon } from '../blocks/commandIcons';
import { filterSlashCommands, type SlashCommandItem } from '../model/slashCommands';

interface SlashCommandMenuProps {
  items: readonly SlashCommandItem[];
  /**
   * Comes without the leading "/".
   */
  query: string;
  /** The text that the menu belongs to. */
  findText: () => Element | null;
  onSelect: (item: SlashCommandItem) => void;
  onClose: () => void;
  /** Receives a function that picks the highlighted row, for keyboards that send no Enter key. */
  registerChoice: (choose: () => boolean) => void;
}

/**
 * Stands outside the component so that `Floating` receives the same object at each drawing.
 */
const PLACE = { gap: 5, maxHeight: 380 };

/** The menu of blocks that "/" opens; typing goes on in the text and filters it. */
export function SlashCommandMenu({ items, query, findText, onSelect, onClose, registerChoice }: SlashCommandMenuProps) {
  const matches = filterSlashCommands(items, query);
  const [highlight, setHighlight] = useState({ of: '', index: 0 });
  // Another query starts at its first match again.
  const shown = `${matches.length}:${query}`;
  // The highlight counts for the list it was set on. Row 2 of "3:ta" is forgotten once the query
  // makes it "1:tab", with no effect needed to reset it. The number of matches is part of the mark
  // because the items can change under the same query.
  const index = highlight.of === shown ? highlight.index : 0;
  const listId = useId();
  const rowIdOf = (item: SlashCommandItem) => `${listId}-${item.id}`;
  useChoiceInText(listId, matches[index] && rowIdOf(matches[index]));
  const menu = useRef<HTMLDivElement>(null);
  // A ref and not state, because a second event can arrive before the next drawing and has to see
  // the change at once.
  const isDone = useRef(false);

  const choose = (item: SlashCommandItem | undefined): boolean => {
    // True tells the caller that the key is used up, here by the choice already made.
    if (isDone.current) return true;
    if (!item) {
      // The text is no command, such as "/etc/hosts", and Enter ends its line.
      onClose();
      return false;
    }
    // Set before `onSelect`, so anything that this call sets off cannot choose a second time.
    isDone.current = true;
    onSelect(item);
    onClose();
    return true;
  };

  const latest = useRef({ choose, onClose, matches, index, shown });
  useEffect(() => {
    latest.current = { choose, onClose, matches, index, shown };
  });

  useEffect(() => {
    const chooseHighlighted = () => latest.current.choose(latest.current.matches[latest.current.index]);
    registerChoice(chooseHighlighted);
    const onKeyDown = (event: KeyboardEvent) => {
      const { matches: rows, index: at, shown: of } = latest.current;
      if (event.key === 'Escape') {
        latest.current.onClose();
      } else if (event.key === 'Enter') {
        event.preventDefault();
        chooseHighlighted();
      } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
        event.preventDefault();
        const step = event.key === 'ArrowDown' ? 1 : -1;
        // Adding the length keeps the index from going below zero: with five rows, up from 0 gives
        // (0 - 1 + 5) % 5 = 4, and down from 4 gives 0. An empty list is left out, as the
        // remainder by zero is no number.
        if (rows.length > 0) setHighlight({ of, index: (at + step + rows.length) % rows.length });
      }
    };
    document.addEventListener('keydown', onKeyDown);
    return () => {
      document.removeEventListener('keydown', onKeyDown);
      // Whoever still holds the choice afterwards gets false instead of picking from a menu that
      // is gone.
      registerChoice(() => false);
    };
  }, [registerChoice]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the highlighted row is another one after either changes
  useEffect(() => {
    // `nearest` leaves the list where it is while the row is already in view.
    menu.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' });
  }, [index, shown]);

  return (
    <Floating
      ref={menu}
      id={listId}
      anchor={findText}
      placement={PLACE}
      onOutsidePress={() => !isDone.current && onClose()}
      className={cx(popup.surface, 'slash-command-menu')}
      role={matches.length > 0 ? 'listbox' : 'status'}
      aria-label="Slash commands"
    >
      {matches.length === 0 && <div className="slash-command-menu-empty">No commands found</div>}
      {matches.map((item, at) => (
        <button
          key={item.id}
          id={rowIdOf(item)}
          type="button"
          role="option"
          tabIndex={-1}
          aria-selected={at === index}
          className={cx('slash-command-menu-item', at === index && 'is-selected')}
          onPointerMove={() => at !== index && setHighlight({ of: shown, index: at })}
          onPointerDown={(event) => {
            if (event.button !== 0) return;
            // The press must not take the caret out of the text.
            event.preventDefault();
            event.stopPropagation();
            // A mouse chooses on the press. Touch and pen wait for the click, so a finger that
            // scrolls the list picks nothing.
            if (event.pointerType === 'mouse') choose(item);
          }}
          onMouseDown={(event) => event.preventDefault()}
          onClick={(event) => {
            event.preventDefault();
            event.stopPropagation();
            // After a mouse press this is the second call, which `isDone` turns away.
            choose(item);
          }}
        >
          <span className="slash-command-menu-item-icon">
            <CommandIcon id={item.id} />
          </span>
          <span>
            <span className="slash-command-menu-item-name">{item.name}</span>
            <span className="slash-command-menu-item-description">{item.description}</span>
          </span>
        </button>
      ))}
    </Floating>
  );
}
