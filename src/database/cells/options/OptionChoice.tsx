import { ArrowDown, ArrowUp, Check, Trash2 } from 'lucide-react';
import { cx } from '../../../kit';
import popup from '../../../kit/popup.module.css';
import type { SelectOption } from '../../../shared/databaseTypes';
import { getOptionColor, OPTION_COLORS } from '../../engine/values/presentation';
import styles from './options.module.css';
import type { OptionList } from './useOptionList';

interface OptionLine {
  option: SelectOption;
  /** The line of the grid, from 1. */
  line: number;
}

export function OptionChoice({
  option,
  line,
  isChosen,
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
      title={option.name}
      onClick={onChoose}
    >
      <span className={styles.swatch} style={{ background: getOptionColor(option.color) }} />
      <span className={styles.optionName}>{option.name}</span>
      {isChosen && <Check aria-hidden />}
    </button>
  );
}

export function OptionTools({ option, line, list }: OptionLine & { list: OptionList }) {
  const place = list.options.findIndex((entry) => entry.id === option.id);
  const { name } = option;
  return (
    <div className={styles.tools} style={{ gridRow: line }}>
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
        onClick={() => list.remove(option)}
      >
        <Trash2 aria-hidden />
      </button>
    </div>
  );
}
