/*
 * Edits the expression of a formula property, as typed text or by buttons that insert a reference
 * to another property. The expression lives in the settings passed in, so typing and inserting
 * both go through onChange and come back as new props. A list of the available functions is shown
 * for reference.
 */
import { useRef } from 'react';
import { Textarea } from '../../../../kit';
import { getAvailableFunctions } from '../../../engine/formula/functions';
import { Field, Hint } from '../../forms/fields';
import { getFormulaPropertyChips } from '../propertyDefinitions';
import styles from '../propertyDialog.module.css';
import type { SectionProps } from './sectionProps';

export function FormulaSettings({ config, others, onChange }: SectionProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  // A formula without an expression yet must show an empty field, as String(undefined) would give
  // the word "undefined".
  const expression = String(config.expression ?? '');
  const chips = getFormulaPropertyChips(others);
  // Appends at the end of the expression, not at the cursor. With "1 +" and the snippet
  // prop("Price") the result is 1 + prop("Price"); a blank expression is replaced, so no space is
  // left in front.
  const insert = (snippet: string) => {
    onChange({ ...config, expression: expression.trim() === '' ? snippet : `${expression} ${snippet}` });
    // The click moved the focus to the button; giving it back lets the user go on typing.
    field.current?.focus();
  };
  // Field hands its id to the function inside it, and the textarea must carry that id for the
  // label to belong to it. The buttons are of type "button" because a plain one would submit a
  // surrounding form.
  return (
    <>
      <div className={styles.described}>
        <Field label="Formula Expression">
          {(id) => (
            <Textarea
              ref={field}
              id={id}
              rows={3}
              spellCheck={false}
              autoCapitalize="off"
              className={styles.expression}
              placeholder="Enter formula expression (e.g., count())"
              value={expression}
              onChange={({ target }) => onChange({ ...config, expression: target.value })}
            />
          )}
        </Field>
        <Hint>Available functions: count(), sum(), average(), min(), max()</Hint>
        <Hint>Reference properties using their names in quotes: "Property Name"</Hint>
        <Hint>
          Quoted text stays text where texts are compared, and in text functions such as concat(): write prop("Property
          Name").
        </Hint>
      </div>
      {chips.length > 0 && (
        <fieldset className={styles.chips} aria-label="Formula property references">
          {chips.map(({ id, label, type, snippet }) => (
            <button
              key={id}
              type="button"
              aria-description={`Insert ${label} formula reference`}
              onClick={() => insert(snippet)}
            >
              {label} <small>{type}</small>
            </button>
          ))}
        </fieldset>
      )}
      <details className={styles.functions}>
        <summary>All functions</summary>
        <dl>
          {getAvailableFunctions().map(({ name, args, description }) => (
            <div key={name}>
              <dt>
                {name}({args.join(', ')})
              </dt>
              <dd>{description}</dd>
            </div>
          ))}
        </dl>
      </details>
    </>
  );
}
