/*
 * Draws the row of calculations below the table, one cell per column. Each cell reads its chosen
 * calculation from the current view, and useSummary works out the result in a timer after
 * rendering, so the cell first appears with the previous result or none. Choosing a calculation
 * goes through the session's actions and comes back by way of the views store. A single id in the
 * panels store tells which menu is open, so opening one closes another.
 */
import { dequal } from 'dequal';
import { memo, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { ownValue } from '../../../shared/objects';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { type ColumnCalculationResult, computeColumnCalculation } from '../../engine/query/calculations';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { CalculationCell } from '../columnMenus/CalculationCell';

/** The result for a column over all loaded rows, computed after the edit has painted. */
function useSummary(property: SchemaProperty | undefined, calculationId: string): ColumnCalculationResult | null {
  const { rows, display, paging } = useDatabaseSession();
  const [summary, setSummary] = useState<ColumnCalculationResult | null>(null);
  const isOn = property !== undefined && calculationId !== 'none';
  // Only a trigger: the effect never reads the number, but runs again when it changes. A column
  // without a calculation selects a constant and so is not rendered again by edits.
  const revision = useStore(rows, (state) => (isOn ? state.columns[property.property_id] : 0));
  const ids = useStore(display, (state) => (isOn ? state.accessibleIds : null));
  // The timer gives up while rows are still loading, so the end of loading has to start the effect
  // once more.
  const isLoadingRest = useStore(paging, (state) => isOn && state.isLoadingRest);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a changed value in the column changes the result
  useEffect(() => {
    if (!ids || !property) return;
    // The cleanup clears a timer that has not fired, so changes in quick succession lead to one
    // computation, with the latest values.
    const timer = setTimeout(() => {
      // The last result stays until the rest of the rows is there, instead of counting up.
      if (paging.getState().isLoadingRest) return;
      // Ids that have no row in the store are dropped.
      const accessible = ids.flatMap((id) => rows.getRow(id) ?? []);
      const next = computeColumnCalculation(accessible, property, calculationId, ON_DEVICE);
      // Keeping the old object when the result is equal spares the cell a render.
      setSummary((before) => (dequal(before, next) ? before : next));
    });
    return () => clearTimeout(timer);
  }, [revision, ids, isLoadingRest, property, calculationId, rows, paging]);
  // The state is not emptied when the calculation is switched off, so the old result is held back
  // here.
  return isOn ? summary : null;
}

const FooterCell = memo(function FooterCell({ propertyId }: { propertyId: string }) {
  const { schema, views, panels, paging, actions } = useDatabaseSession();
  const property = useStore(schema, (state) => state.byId.get(propertyId));
  const calculationId = useStore(views, (state) =>
    String(ownValue(currentViewOf(state)?.format?.table_calculations, propertyId) ?? 'none'),
  );
  const isOpen = useStore(panels, (state) => state.calculationMenuId === propertyId);
  const hasMore = useStore(paging, (state) => state.hasMore);
  const summary = useSummary(property, calculationId);
  if (!property) return <td />;
  return (
    <td title={summary && hasMore ? 'Of the loaded rows; more are on the server' : undefined}>
      <CalculationCell
        property={property}
        summary={summary}
        selectedCalculation={calculationId}
        isOpen={isOpen}
        onToggle={(id) => panels.setState({ calculationMenuId: isOpen ? null : id })}
        onSelect={actions.setColumnCalculation}
      />
    </td>
  );
});

/**
 * The last cell spans two columns, as do the add button's cell in the header and the empty cell at
 * the end of a row.
 */
export const TableFooter = memo(function TableFooter({ columnIds }: { columnIds: readonly string[] }) {
  return (
    <tr className="notion-db-calculations">
      {columnIds.map((id) => (
        <FooterCell key={id} propertyId={id} />
      ))}
      <td colSpan={2} />
    </tr>
  );
});
