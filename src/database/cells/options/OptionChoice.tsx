/*
 * Draws one option of the list in two halves: the button that chooses it, and the tools that move,
 * recolor or delete it. The halves stand in separate containers and meet only because both put the
 * same `line` into `gridRow`. Moving and recoloring go straight to the list, while deleting is
 * handed to the caller, which can ask first.
 */
import { ArrowDown, ArrowUp, Check, Trash2 } from 'lucide-react';
import { cx } from '../../../kit';
import popup from '../../../kit/popup.module.css';
import type { SelectOption } from '../../../shared/databaseTypes';
import { getOptionColor, OPTION_COLORS } from '../../engine/values/presentation';
import { OptionPill } from './OptionPill';
import styles from './options.module.css';
import type { OptionList } from './useOptionList';

interface OptionLine {
  option: SelectOption;
  /** The line of the grid, from 1. */
  line: number;
  /** The pointer or the focus has come to this line. */
  onReach: () => void;
}

/**
 * The `data-choice` mark lets the arrow keys of ChoiceDropdown find this button, and
 * `aria-selected` tells it which one to start from or pass over. Focus reports the line just as
 * the pointer does, so the keyboard brings out the tools too.
 */
export function OptionChoice({
  option,
  line,
  isChosen,
  onReach,
  onChoose,
}: OptionLine & { isChosen: boolean; onChoose: () => void }) {
  return (
    <button
      type="button"
      role="option"
      aria-selected={isChosen}
      data-choice
      className={cx(popup.line, styles.option)}
      style={{ gridRow: line }}
      onPointerEnter={onReach}
      onFocus={onReach}
      onClick={onChoose}
    >
      <OptionPill name={option.name} color={option.color} />
      {isChosen && <Check aria-hidden />}
    </button>
  );
}

export function OptionTools({
  option,
  line,
  list,
  isReached,
  onReach,
  onDelete,
}: OptionLine & { list: OptionList; isReached: boolean; onDelete: () => void }) {
  // The place is counted in the whole list, not among the options that a search has left. With
  // three options and only the last one shown, the place is 2: Down is disabled, but Up still
  // works.
  const place = list.options.findIndex((entry) => entry.id === option.id);
  const { name } = option;
  return (
    <div className={cx(styles.tools, isReached && styles.reached)} style={{ gridRow: line }} onPointerEnter={onReach}>
      <button
        type="button"
        className={styles.tool}
        aria-label={`Move ${name} option up`}
        disabled={place === 0}
        onClick={() => list.move(option.id, -1)}
      >
        <ArrowUp aria-hidden />
      </button>
      <button
        type="button"
        className={styles.tool}
        aria-label={`Move ${name} option down`}
        disabled={place === list.options.length - 1}
        onClick={() => list.move(option.id, 1)}
      >
        <ArrowDown aria-hidden />
      </button>
      <select
        aria-label={`Color for ${name} option`}
        title="Color"
        style={{ backgroundColor: getOptionColor(option.color) }}
        value={option.color || 'default'}
        onChange={(event) => list.recolor(option.id, event.target.value)}
      >
        {OPTION_COLORS.map((color) => (
          <option key={color.value} value={color.value}>
            {color.name}
          </option>
        ))}
      </select>
      <button
        type="button"
        className={styles.tool}
        aria-label={`Delete ${name} option`}
        title={`Delete ${name}`}
        onClick={onDelete}
      >
        <Trash2 aria-hidden />
      </button>
    </div>
  );
}
