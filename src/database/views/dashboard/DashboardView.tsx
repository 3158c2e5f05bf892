/*
 * Shows a grid of widget cards that all summarize one filtered set of rows. The view's `format`
 * holds both the widgets and the dashboard's filter. An edit builds a new list or tree and queues
 * it as a format update, and the cards are redrawn once a changed `format` comes back. Only the
 * type picked for the next widget, the open filter panel and the card waiting for focus are local
 * state.
 */
import { ListFilter, Plus, X } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { usePopover } from '../../../kit';
import type { FilterTree } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../../engine/dates/calendar';
import type { DashboardWidget } from '../../engine/layouts/viewFormats';
import { filterRows, normalizeFilterTree } from '../../engine/query/filter';
import { moveItem } from '../../engine/values/options';
import { countFilterRules, FilterPopover } from '../../filters';
import { useDatabaseSession } from '../../session/session';
import cards from '../cards/cards.module.css';
import { countText } from '../cards/rowText';
import type { DatabaseViewProps } from '../registry';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import { BarButton, BarSelect, ViewBar } from '../shared/ViewBar';
import styles from './dashboard.module.css';
import { WIDGET_TYPE_OPTIONS, WidgetCard } from './WidgetCard';
import { defaultWidget, readWidgets, type WidgetType } from './widgets';

/**
 * Stands in while no filter is stored. As a module constant it keeps one identity, so the memo
 * below is not rerun for it.
 */
const NO_FILTERS: FilterTree = { id: 'dashboard-global-filters', operator: 'and', filters: [] };

/** A grid of small summaries of the same rows. */
export function DashboardView({ view: { format }, properties }: DatabaseViewProps) {
  const { actions } = useDatabaseSession();
  const allRows = useDisplayedRows();
  // With no stored array these are the default widgets, so the first edit stores the defaults
  // along with the change. A stored empty array stays empty, so removing the last widget does not
  // bring the defaults back.
  const widgets = useMemo(() => readWidgets(format, properties), [format, properties]);
  const storedFilter = format.dashboard_global_filters;
  const filter = useMemo(() => normalizeFilterTree(storedFilter ?? NO_FILTERS), [storedFilter]);
  // The cards get these filtered rows, while the filter panel and the total in the bar keep using
  // `allRows`.
  const rows = useMemo(() => filterRows([...allRows], filter, properties, ON_DEVICE), [allRows, filter, properties]);
  const ruleCount = countFilterRules(filter);
  const filterPanel = usePopover();
  const [newType, setNewType] = useState<WidgetType>('metric');
  const grid = useRef<HTMLDivElement>(null);
  const addButton = useRef<HTMLButtonElement>(null);
  const [focusedId, setFocusedId] = useState<string | null>(null);
  // A new widget may stand far below, and a removed one takes the focus with it.
  useEffect(() => {
    // The cards must stay the grid's only children, in widget order, since the index in `widgets`
    // picks the element. An id that is not in the list yet gives -1 and no element, so `focusedId`
    // is kept and the effect tries again when `widgets` changes.
    const card = grid.current?.children[widgets.findIndex(({ id }) => id === focusedId)];
    if (!(card instanceof HTMLElement)) return;
    card.focus();
    setFocusedId(null);
  }, [widgets, focusedId]);

  const saveFilter = (next: FilterTree) => void actions.queueViewFormatUpdate({ dashboard_global_filters: next });
  const saveWidgets = (next: DashboardWidget[]) =>
    void actions.queueViewFormatUpdate({
      dashboard_layout: format.dashboard_layout || 'grid',
      dashboard_widgets: next,
    });
  // Past either end `widgets[to]` is undefined, and so is the result, which tells the card that it
  // cannot move that way. For the first card `to` is -1.
  const moveTo = (from: number, to: number) => widgets[to] && (() => saveWidgets(moveItem(widgets, from, to)));
  const add = () => {
    const widget = defaultWidget(newType, `dashboard-widget-${newType}-${Date.now()}`, properties);
    saveWidgets([...widgets, widget]);
    // The card does not exist at this point; the effect above focuses it once the saved list
    // contains its id.
    setFocusedId(widget.id);
  };
  const removeAt = (index: number) => {
    saveWidgets(widgets.filter((_, other) => other !== index));
    // The next card gets the focus, or the previous one when the last was removed: of three cards,
    // removing index 2 focuses index 1. With no card left, the add button takes it.
    const neighbor = widgets[index + 1] ?? widgets[index - 1];
    if (neighbor) setFocusedId(neighbor.id);
    else addButton.current?.focus();
  };
  // With rules set and 12 rows passing, this puts "12 of " before the total; without rules it is
  // empty.
  const shownCount = ruleCount > 0 ? `${rows.length.toLocaleString('en-US')} of ` : '';

  return (
    <div className={styles.dashboard}>
      <ViewBar
        title="Dashboard"
        detail={`${countText(widgets.length, 'widget')} · ${shownCount}${countText(allRows.length, 'page')}`}
      >
        <BarButton aria-description="Edit dashboard global filters" {...filterPanel.trigger}>
          <ListFilter aria-hidden />
          {ruleCount > 0 ? countText(ruleCount, 'global filter') : 'Global filters'}
        </BarButton>
        {ruleCount > 0 && (
          <BarButton aria-label="Clear dashboard global filters" onClick={() => saveFilter({ ...filter, filters: [] })}>
            <X aria-hidden />
          </BarButton>
        )}
        <BarSelect
          aria-label="Dashboard widget type"
          options={WIDGET_TYPE_OPTIONS}
          value={newType}
          onValueChange={setNewType}
        />
        <BarButton ref={addButton} title="Add dashboard widget" data-once onClick={add}>
          <Plus aria-hidden />
          Add widget
        </BarButton>
      </ViewBar>
      {filterPanel.isOpen && (
        <FilterPopover
          {...filterPanel.popover}
          properties={properties}
          rows={allRows}
          filter={filter}
          onFiltersChange={saveFilter}
        />
      )}
      {widgets.length === 0 && <p className={cards.empty}>Add a widget to build your dashboard.</p>}
      <div ref={grid} className={styles.grid}>
        {widgets.map((widget, index) => (
          <WidgetCard
            key={widget.id}
            widget={widget}
            rows={rows}
            properties={properties}
            onChange={(changed) => saveWidgets(widgets.map((other) => (other === widget ? changed : other)))}
            onMoveUp={moveTo(index, index - 1)}
            onMoveDown={moveTo(index, index + 1)}
            onRemove={() => removeAt(index)}
          />
        ))}
      </div>
    </div>
  );
}
