/*
 * Shows a number as text, a bar or a ring, and swaps it for an input while the cell is edited or
 * holds text that could not be read as a number. What is typed goes through `readNumberField`:
 * text it cannot read is kept as the refused text, and the shared cell input handlers run beside
 * that. The refused text is looked up by row and property, so the choice between value and field
 * depends on it as well as on `isEditing`.
 */
import { type CSSProperties, useState } from 'react';
import { useBeforeUnloadGuard } from '../../data/autosave/useBeforeUnloadGuard';
import { formatNumberValue, getNumberProgressPercent, normalizeNumberConfig } from '../engine/values/format';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { RestingCell } from './RestingCell';
import { useRefusedText } from './refusedTexts';
import { useCellInput } from './useCellInput';
import { numberFieldText, readNumberField } from './values/numberFields';
import { EMPTY, NOT_A_NUMBER, numberInputProps, propertyConfigOf, propertyNameOf } from './values/valueTexts';

export function NumberCell(props: CellProps) {
  const [refused, setRefused] = useRefusedText(props.row.id, props.property.property_id);
  // A refused text keeps the field in place after the edit has ended, so that it can still be
  // corrected.
  if (!props.isEditing && refused === undefined) return <NumberValue {...props} />;
  return <NumberField {...props} refused={refused} onRefuse={setRefused} />;
}

interface NumberFieldProps extends CellProps {
  /** What was typed and is no number. It stays until it is corrected or given up. */
  refused: string | undefined;
  onRefuse: (text: string | undefined) => void;
}

function NumberField({ refused, onRefuse, ...props }: NumberFieldProps) {
  const { property, isOnRowPage = false } = props;
  const read = (typed: string) => readNumberField(typed, property);
  const text = refused ?? numberFieldText(props.value, property);
  // An emptied field reads as null and is passed on as an empty string. Unreadable text reads as
  // undefined, which goes through unchanged, so the two cases stay distinct.
  const { inputProps } = useCellInput<HTMLInputElement>(props, text, (typed) => {
    const number = read(typed);
    return number === null ? '' : number;
  });
  const [isTyping, setTyping] = useState(false);
  // The message waits for a blur or Enter: half a number, such as a lone minus sign, may be
  // unreadable for a moment without being a mistake.
  const problem = refused !== undefined && !isTyping ? NOT_A_NUMBER : undefined;
  useBeforeUnloadGuard(refused !== undefined);

  const input = (
    <input
      {...inputProps}
      {...numberInputProps()}
      className={styles.field}
      aria-label={props.label}
      aria-invalid={problem && true}
      title={problem}
      placeholder={isOnRowPage ? EMPTY : undefined}
      onChange={(event) => {
        const { value } = event.target;
        // A custom validity message keeps a field invalid until it is set to an empty string, so
        // the one from an earlier Enter has to go with the next change.
        event.target.setCustomValidity('');
        setTyping(true);
        onRefuse(read(value) === undefined ? value : undefined);
        inputProps.onChange(event);
      }}
      onBlur={(event) => {
        setTyping(false);
        inputProps.onBlur(event);
      }}
      onKeyDown={(event) => {
        const field = event.currentTarget;
        // Drops the refused text first, then falls through to the shared handler, which still gets
        // the Escape.
        if (event.key === 'Escape') onRefuse(undefined);
        // Enter on a refused text stops here: the shared handler does not see it, and neither do
        // the elements around the field.
        if (event.key !== 'Enter' || refused === undefined) return inputProps.onKeyDown(event);
        event.preventDefault();
        event.stopPropagation();
        setTyping(false);
        // The row page shows the problem in a paragraph below the field. In a table there is no
        // such paragraph, so the browser's own bubble reports it.
        if (isOnRowPage) return;
        field.setCustomValidity(NOT_A_NUMBER);
        field.reportValidity();
      }}
    />
  );
  if (!isOnRowPage) return input;
  return (
    <div className={styles.checkedField}>
      {input}
      {problem && <p role="alert">{problem}</p>}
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
  // Rounded once, so that the text, the drawn share and the meter agree: 66.6 gives 67 in all
  // three.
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
