/*
 * Shows the result of a formula. With an expression, the row is first evaluated on the spot by a
 * formula compiled once per property; that result goes to useComputedValue as already known, along
 * with a way to ask the formula engine. The cell then shows waiting, a failure or the value with a
 * refresh button. Without an expression the stored value is shown as it is.
 */
import { RotateCw } from 'lucide-react';
import { FormulaEngine } from '../../../data/computed/FormulaEngine';
import { logged } from '../../../data/logged';
import { UserInfoService } from '../../../data/users/UserInfoService';
import { cx } from '../../../kit';
import { ToolButton } from '../../../kit/ToolButton';
import type { ComputedValue, DatabaseRow, PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { compileFormulaValue, toPlainValue } from '../../engine/computed/computeValues';
import { formatFormulaValue, isDateResult } from '../../engine/computed/display';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { expressionOf, findLinkedInputs } from '../../engine/formula/evaluate';
import { formatDateTimeForDisplay } from '../../engine/values/format';
import { getComputedValue, getRawPropertyValue, isComputedProperty } from '../../engine/values/values';
import type { CellProps } from '../cellContext';
import { useUserNames } from '../values/UserDisplay';
import { EMPTY } from '../values/valueTexts';
import { FailedCell, PendingCell } from './CellStates';
import styles from './computed.module.css';
import { isNewRow, useComputedValue } from './useComputedValue';

/** Keeps formulas with now() and today() current. */
const FORMULA_REFRESH_DELAY_MS = 300_000;

/**
 * `schema` is kept to tell whether the compiled formula still fits the columns it was made for.
 */
interface LocalFormula {
  schema: readonly SchemaProperty[];
  linkedInputs: SchemaProperty[];
  evaluate: (row: DatabaseRow) => ComputedValue;
}

/** One compiled formula serves all cells of its column. */
const compiled = new WeakMap<SchemaProperty, LocalFormula>();

/** Evaluates the row as it is shown, so that the result follows an edit at once. Undefined when related rows are needed. */
function evaluateLocally(row: DatabaseRow, property: SchemaProperty, schema: readonly SchemaProperty[]) {
  let formula = compiled.get(property);
  // Compared by identity: the same array reuses the formula, while a new one, even with equal
  // columns, compiles it again.
  if (formula?.schema !== schema) {
    const expression = expressionOf(property);
    formula = {
      schema,
      linkedInputs: findLinkedInputs(expression, schema),
      evaluate: compileFormulaValue(expression, schema, { ...ON_DEVICE, userName: UserInfoService.nameOf }),
    };
    compiled.set(property, formula);
  }
  // A formula that reads no linked inputs passes too, as every() is true for an empty list.
  // Otherwise one input without a computed value is enough to give up.
  const hasInputs = isNewRow(row) || formula.linkedInputs.every((input) => getComputedValue(row, input));
  return hasInputs ? formula.evaluate({ ...row }) : undefined;
}

/** Words a failure as the formula engine does, so that the same fault reads the same after a retry. */
function withEngineWording(known: ComputedValue | undefined): ComputedValue | undefined {
  // Only an error is reworded; a value, or undefined for "not known here", passes through
  // unchanged.
  return known?.error ? { error: `Formula error: Expression evaluation failed: ${known.error}` } : known;
}

/**
 * Forms the end of a class name, such as formula-number. Whatever fits no other kind, null and
 * undefined included, counts as text.
 */
function kindOf(value: PropertyValue): string {
  if (typeof value === 'number' || typeof value === 'boolean') return typeof value;
  return Array.isArray(value) ? 'array' : isDateResult(value) ? 'date' : 'text';
}

/**
 * The tooltip puts the expression under the result and leaves out whichever is empty.
 */
function FormulaText({ value, expression }: { value: PropertyValue; expression?: string }) {
  const text = formatFormulaValue(value, ON_DEVICE);
  return (
    <span
      className={cx(`formula-${kindOf(value)}`, styles.text)}
      title={[text, expression].filter(Boolean).join('\n')}
      data-quiet={text ? undefined : ''}
    >
      {text || EMPTY}
    </span>
  );
}

function ComputedFormulaCell({ row, property, schema, expectsComputedValues }: CellProps) {
  const expression = expressionOf(property);
  useUserNames();
  // Without a schema nothing can be evaluated here, so the value that came with the row is used.
  // The expression and the row's properties are the inputs on which the result depends.
  const { result, isLoading, computedAt, refresh } = useComputedValue({
    rowId: row.id,
    known: withEngineWording(schema ? evaluateLocally(row, property, schema()) : getComputedValue(row, property)),
    inputs: [expression, row.properties],
    isExpected: expectsComputedValues,
    schema,
    // The cache is passed over, so that a refresh really computes again, and the row goes along as
    // the cell has it.
    load: async () => ({
      value: toPlainValue(
        await logged('Error loading formula value:', () =>
          FormulaEngine.computeFormula(row.id, property.property_id, expression, { useCache: false, row }),
        ),
      ),
    }),
    refreshMs: /now|today/i.test(expression) ? FORMULA_REFRESH_DELAY_MS : undefined,
  });
  // Loading is checked along with a missing result, so that a retry hides the old error until the
  // new answer is there.
  if (!result || isLoading) return <PendingCell />;
  if (result.error) return <FailedCell message={result.error} onRetry={refresh} />;
  return (
    <span className={styles.cell}>
      <FormulaText value={result.value} expression={expression} />
      <ToolButton
        label="Refresh formula"
        data-hands-over-focus
        title={`Last computed: ${formatDateTimeForDisplay(computedAt)}`}
        className={styles.action}
        onClick={refresh}
      >
        <RotateCw />
      </ToolButton>
    </span>
  );
}

/** Without an expression the cell shows what is stored, such as an imported result. */
export function FormulaCell(props: CellProps) {
  // The choice is made between components because the computing one uses hooks, which must not be
  // called conditionally.
  const hasFormulaInputs = isComputedProperty(props.property);
  if (hasFormulaInputs) return <ComputedFormulaCell {...props} />;
  return (
    <span className={styles.cell}>
      <FormulaText value={getRawPropertyValue(props.row, props.property)} />
    </span>
  );
}
