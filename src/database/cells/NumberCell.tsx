import type { CSSProperties } from 'react';
import { formatNumberValue, getNumberProgressPercent, normalizeNumberConfig } from '../engine/values/format';
import { toNumberValue } from '../engine/values/values';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { RestingCell } from './RestingCell';
import { useCellInput } from './useCellInput';
import { propertyConfigOf, propertyNameOf } from './values/valueTexts';

export function NumberCell(props: CellProps) {
  return props.isEditing ? <NumberField {...props} /> : <NumberValue {...props} />;
}

const toNumber = (text: string) => toNumberValue(text) ?? '';

function NumberField(props: CellProps) {
  const { inputProps } = useCellInput<HTMLInputElement>(props, String(props.value ?? ''), toNumber);
  return (
    <input
      {...inputProps}
      type="number"
      step="any"
      className={styles.field}
      aria-label={props.label}
      onKeyDown={(event) => {
        const field = event.currentTarget;
        const isRefused = event.key === 'Enter' && field.validity.badInput;
        field.setCustomValidity(isRefused ? 'Enter a valid number, or clear the field.' : '');
        if (isRefused) field.reportValidity();
        else inputProps.onKeyDown(event);
      }}
      // The wheel scrolls the table and changes no number on the way.
      onWheel={(event) => event.currentTarget.blur()}
    />
  );
}

function NumberValue(props: CellProps) {
  const { property, value } = props;
  const config = normalizeNumberConfig(propertyConfigOf(property));
  const name = propertyNameOf(property, 'number');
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
