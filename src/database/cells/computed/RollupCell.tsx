/*
 * Shows what a property of the related rows adds up to, along with a popover that lists the source
 * values. RollupCell chooses between an imported value, a computed one and a button for setting up
 * an incomplete property. A computed value goes through useComputedValue, which calls
 * computeRollup when it has to load. The popover runs computeRollup again through a query of its
 * own, so it shows the sources as they are when it opens, which may be newer than the value in the
 * cell.
 */
import { useQuery } from '@tanstack/react-query';
import { List, RotateCw, Settings, X, Zap } from 'lucide-react';
import { RollupEngine } from '../../../data/computed/RollupEngine';
import { cx, Popover, usePopover } from '../../../kit';
import { StateLine } from '../../../kit/States';
import { ToolButton } from '../../../kit/ToolButton';
import type { DatabaseRow, RollupConfig, RollupFunctionId, SchemaProperty } from '../../../shared/databaseTypes';
import { nonEmptyText } from '../../../shared/json';
import { aggregate } from '../../engine/computed/computeValues';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { isRollupFunction } from '../../engine/rollup/functions';
import { uncountedText } from '../../engine/values/amounts';
import { formatDateTimeForDisplay } from '../../engine/values/format';
import { getComputedValue, getRawPropertyValue, toPositiveInteger } from '../../engine/values/values';
import type { CellProps } from '../cellContext';
import { useUserNames } from '../values/UserDisplay';
import { userNamesOf } from '../values/valueTexts';
import { FailedCell, PendingCell } from './CellStates';
import styles from './computed.module.css';
import { buildRollupSources, renderRollupValue, rollupFunctionLabel } from './rollupTexts';
import { isNewRow, useComputedValue } from './useComputedValue';

/**
 * Used when autoRefresh is on but the property has no usable interval.
 */
const DEFAULT_REFRESH_MS = 30_000;
/**
 * A computation has to take longer than this to get the lightning mark: 1001 ms shows it, 1000 ms
 * does not.
 */
const SLOW_COMPUTATION_MS = 1000;

/**
 * Turns the loosely typed stored settings into the engine's config, for the cell as well as for
 * the popover. RollupCell has checked both property ids and the function by the time this runs, so
 * the conversions only settle the types.
 */
function computeRollup(row: DatabaseRow, { property_id, property_config: stored }: SchemaProperty) {
  const config: RollupConfig = {
    relation_property_id: nonEmptyText(stored.relation_property_id),
    rollup_property_id: nonEmptyText(stored.rollup_property_id),
    function: String(stored.function),
  };
  // Computed afresh on each call, as a refresh that returned a cached value would be pointless. A
  // timeout that is not a positive integer is passed as undefined.
  return RollupEngine.computeRollup(row.id, property_id, config, {
    useCache: false,
    includeDetails: true,
    timeout: toPositiveInteger(stored.timeout) ?? undefined,
  });
}

function RollupSources({ row, property, onClose }: Pick<CellProps, 'row' | 'property'> & { onClose: () => void }) {
  // Nothing is retried by itself, so an error appears at once with its own retry. The result is
  // dropped when the popover closes, and the next opening computes again.
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: ['rollup-sources', row.id, property.property_id],
    // An imported value has no rows behind it.
    queryFn: async () => (property.property_config.imported_static === true ? {} : computeRollup(row, property)),
    retry: false,
    gcTime: 0,
  });
  useUserNames();
  // The list is empty both while loading and for an imported value. The text "No source values"
  // therefore also asks for data, so that a running request does not look like an empty result.
  const sources = data ? buildRollupSources(data) : [];
  return (
    <>
      <header className={styles.sourcesHead}>
        <h3>Rollup source pages</h3>
        <ToolButton label="Close rollup drilldown" onClick={onClose}>
          <X />
        </ToolButton>
      </header>
      <ul className={styles.sources}>
        {sources.map(({ key, title, value }) => (
          <li key={key}>
            <span className={styles.text}>{title}</span>
            <span className={cx(styles.text, styles.muted)}>{value}</span>
          </li>
        ))}
        {error && (
          <li>
            <StateLine state="failed" isRetrying={isFetching} onRetry={refetch}>
              {error.message}
            </StateLine>
          </li>
        )}
        {!data && !error && (
          <li>
            <StateLine state="loading">Loading source values</StateLine>
          </li>
        )}
        {data && sources.length === 0 && <li className={styles.muted}>No source values</li>}
      </ul>
    </>
  );
}

/**
 * RollupSources is mounted only while the popover is open. A table full of rollups thus does not
 * compute the details of each cell up front.
 */
function RollupDetails({ row, property }: Pick<CellProps, 'row' | 'property'>) {
  const details = usePopover();
  return (
    <>
      <ToolButton label="Open rollup drilldown" className={styles.action} {...details.trigger}>
        <List />
      </ToolButton>
      {details.isOpen && (
        <Popover
          label="Rollup source pages"
          width={280}
          placement={{ align: 'end', maxHeight: 320 }}
          {...details.popover}
        >
          <RollupSources row={row} property={property} onClose={details.close} />
        </Popover>
      )}
    </>
  );
}

/**
 * Expects a property that is fully set up; functionId is passed separately because RollupCell has
 * already narrowed its type.
 */
function ComputedRollupCell({
  row,
  property,
  schema,
  expectsComputedValues,
  functionId,
}: CellProps & { functionId: RollupFunctionId }) {
  const config = property.property_config;
  // A new row gets the function's result for an empty list, so it shows a value without a request.
  // With autoRefresh on, an interval of 5000 loads again 5 seconds after each result, and an
  // unusable interval falls back to 30 seconds. With it off, refreshMs is undefined and no timer
  // is set for a good result.
  const { result, isLoading, computedAt, tookMs, refresh } = useComputedValue({
    rowId: row.id,
    known:
      getComputedValue(row, property) ??
      (isNewRow(row) ? { value: aggregate(functionId, [], 0, ON_DEVICE).value } : undefined),
    inputs: config,
    isExpected: expectsComputedValues,
    schema,
    load: async () => {
      // Keeps only what the cell draws. The source values are left out, as the popover fetches
      // them itself.
      const { value, totalRelatedPages, uncounted, hasUserIds } = await computeRollup(row, property);
      return { value, relatedCount: totalRelatedPages, uncounted, hasUserIds };
    },
    refreshMs: config.autoRefresh ? (toPositiveInteger(config.refreshInterval) ?? DEFAULT_REFRESH_MS) : undefined,
  });
  useUserNames();
  if (!result) return <PendingCell />;
  // Retrying uses the same refresh as the button. The failed text stays until the new result
  // replaces it.
  if (result.error) return <FailedCell message={result.error} onRetry={refresh} />;
  // A value that came with the row was not timed, so tookMs is 0 and its line is left out. "Last
  // updated" then gives the time at which this cell first saw that value.
  const tooltip = [
    rollupFunctionLabel(functionId),
    `Related pages: ${result.relatedCount ?? 0}`,
    ...(tookMs > 0 ? [`Computed in: ${tookMs}ms`] : []),
    `Last updated: ${formatDateTimeForDisplay(computedAt)}`,
  ];
  return (
    <span className={styles.cell}>
      <span className={styles.text} title={tooltip.join('\n')}>
        {renderRollupValue(result.hasUserIds ? userNamesOf(result.value) : result.value, functionId)}
      </span>
      {result.uncounted ? (
        <span className={cx(styles.text, styles.muted, styles.note)} title={uncountedText(result.uncounted)}>
          {uncountedText(result.uncounted)}
        </span>
      ) : null}
      {tookMs > SLOW_COMPUTATION_MS && (
        <span className={styles.muted} title={`Computed in ${tookMs}ms`}>
          <Zap size={12} aria-hidden />
        </span>
      )}
      <ToolButton
        label="Refresh rollup"
        data-hands-over-focus
        className={styles.action}
        disabled={isLoading}
        onClick={refresh}
      >
        <RotateCw />
      </ToolButton>
      <RollupDetails row={row} property={property} />
    </span>
  );
}

/** Shows what the related rows' values of one property add up to. The result is never written to the row. */
export function RollupCell(props: CellProps) {
  const config = props.property.property_config;
  // Checked before the settings below, since an imported value can be shown without a relation or
  // a property to roll up.
  if (config.imported_static === true) {
    // A missing or empty function falls back to showing the values as they are.
    const functionId = String(config.function || 'show_original');
    return (
      <span className={styles.cell}>
        <span className={styles.text} title={`${rollupFunctionLabel(functionId)}\nRelated pages: 0`}>
          {renderRollupValue(getRawPropertyValue(props.row, props.property), functionId)}
        </span>
        <RollupDetails row={props.row} property={props.property} />
      </span>
    );
  }
  // isRollupFunction also narrows the type, which lets the function be passed on without a cast.
  if (config.relation_property_id && config.rollup_property_id && isRollupFunction(config.function)) {
    return <ComputedRollupCell {...props} functionId={config.function} />;
  }
  // Without an onEditProperty handler the button is still drawn, but a click does nothing.
  return (
    <button
      type="button"
      className={cx(styles.cell, styles.muted, styles.setUp)}
      title="Choose what to roll up"
      onClick={() => props.onEditProperty?.(props.property)}
    >
      <Settings size={14} aria-hidden />
      <span className={styles.text}>Invalid config</span>
    </button>
  );
}
