import { type CSSProperties, useState } from 'react';
import { formatNumberValue, getNumberProgressPercent, normalizeNumberConfig } from '../engine/values/format';
import { toNumberValue } from '../engine/values/values';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { isNoNumber } from './numberText';
import { RestingCell } from './RestingCell';
import { useCellInput } from './useCellInput';
import { useDecimalComma } from './useDecimalComma';
import { EMPTY, propertyConfigOf, propertyNameOf } from './values/valueTexts';

export function NumberCell(props: CellProps) {
  return props.isEditing ? <NumberField {...props} /> : <NumberValue {...props} />;
}

const NOT_A_NUMBER = 'Enter a valid number, or clear the field.';

function NumberField(props: CellProps) {
  const commaProps = useDecimalComma();
  const toNumber = (text: string) => toNumberValue(text) ?? '';
  const { inputProps } = useCellInput<HTMLInputElement>(props, String(props.value ?? ''), toNumber);
  const { isOnRowPage = false } = props;
  const [showsError, setShowsError] = useState(false);
  const refuse = (field: HTMLInputElement) => {
    if (isOnRowPage) return setShowsError(true);
    field.setCustomValidity(NOT_A_NUMBER);
    field.reportValidity();
  };
  const input = (
    <input
      {...inputProps}
      {...commaProps}
      type="number"
      step="any"
      className={styles.field}
      aria-label={props.label}
      aria-invalid={showsError || undefined}
      placeholder={isOnRowPage ? EMPTY : undefined}
      // From one text that is no number to another, or to none, the value stays "" and no change is reported.
      onInput={(event) => {
        setShowsError(false);
        commaProps.onInput(event);
      }}
      onBeforeInput={(event) => {
        if (!isNoNumber(event.data)) return commaProps.onBeforeInput(event);
        event.preventDefault();
        refuse(event.currentTarget);
      }}
      onBlur={(event) => {
        const isRefused = isOnRowPage && event.target.validity.badInput;
        setShowsError(isRefused);
        if (!isRefused) inputProps.onBlur(event);
      }}
      onKeyDown={(event) => {
        const field = event.currentTarget;
        field.setCustomValidity('');
        const isLeft = event.key === 'Enter' || (event.key === 'Tab' && !isOnRowPage);
        if (!isLeft || !field.validity.badInput) return inputProps.onKeyDown(event);
        // The next cell would take the focus, and what stands here would be dropped without a word.
        event.preventDefault();
        event.stopPropagation();
        refuse(field);
      }}
      // The wheel scrolls the table and changes no number on the way.
      onWheel={(event) => event.currentTarget.blur()}
    />
  );
  if (!isOnRowPage) return input;
  return (
    <div className={styles.checkedField}>
      {input}
      {showsError && <p role="alert">{NOT_A_NUMBER}</p>}
    </div>
  );
}

function NumberValue(props: CellProps) {
  const { property, value } = props;
  const config = normalizeNumberConfig(propertyConfigOf(property));
  const name = props.isOnRowPage ? props.label : propertyNameOf(property, 'number');
  if (config.format !== 'progress_bar' && config.format !== 'progress_ring') {
    const text = formatNumberValue(value, config);
    return (
      <RestingCell {...props} name={name} title={text || undefined} className={styles.number}>
        {text}
      </RestingCell>
    );
  }
  const percent = Math.round(getNumberProgressPercent(value, config));
  const text = `${percent}%`;
  const share: CSSProperties & Record<'--progress-percent', string> = { '--progress-percent': text };
  const isBar = config.format === 'progress_bar';
  return (
    <RestingCell {...props} name={name} title={text} className={styles.progress}>
      <span className={isBar ? styles.bar : styles.ring} style={share}>
        <meter min={0} max={100} value={percent} aria-label={`${propertyNameOf(property, 'Progress')}: ${text}`} />
      </span>
      {text}
    </RestingCell>
  );
}
