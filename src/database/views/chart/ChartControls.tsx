/*
 * Offers a chart's settings as four selects and two checkboxes. It holds no state: the values come
 * in with the settings, and a choice goes out through onChange as a patch. A control shows its new
 * value once the parent passes in changed settings.
 */
import { Checkbox } from '../../../kit';
import type { SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { CHART_AGGREGATION_LABELS, type ChartSettings } from '../../engine/layouts/charts';
import { getChartGroupProperties, getNumberProperties } from '../../engine/values/propertyLists';
import { BarSelect, propertyOptions } from '../shared/ViewBar';
import styles from './chart.module.css';

const TYPES = [
  { value: 'bar', label: 'Bar' },
  { value: 'line', label: 'Line' },
  { value: 'pie', label: 'Pie' },
];
const AGGREGATIONS = Object.entries(CHART_AGGREGATION_LABELS).map(([value, label]) => ({ value, label }));

interface ChartControlsProps {
  settings: ChartSettings;
  properties: readonly SchemaProperty[];
  /**
   * A patch names just the fields to change, by their names in the view format, such as {
   * chart_type: 'pie' }.
   */
  onChange: (patch: ViewFormat) => void;
}

export function ChartControls({ settings, properties, onChange }: ChartControlsProps) {
  // Without a measure property the Y-axis select shows "Page count", whose value is '', and the
  // aggregation is locked. Choosing '' sends null and 'count'; choosing a property sends its id
  // with the aggregation that is in force.
  const { groupProperty, measureProperty, aggregation } = settings;
  // The key is the name of the format field and becomes the computed key of the patch, so turning
  // the legend off sends { show_chart_legend: false }.
  const switches = [
    { key: 'show_chart_legend', label: 'Legend', isOn: settings.showLegend },
    { key: 'omit_zero_values', label: 'Omit zero values', isOn: settings.omitZeroValues },
  ];
  return (
    <div className={styles.controls}>
      <BarSelect
        aria-label="Chart type"
        options={TYPES}
        value={settings.type}
        onValueChange={(type) => onChange({ chart_type: type })}
      />
      <BarSelect
        aria-label="X-axis property"
        options={propertyOptions(getChartGroupProperties(properties))}
        value={groupProperty?.property_id ?? ''}
        disabled={!groupProperty}
        // Hidden groups are stored by their labels, and "Empty" is a group of every property.
        onValueChange={(id) => onChange({ group_by_property: id, x_axis_property: id, hidden_chart_groups: [] })}
      />
      <BarSelect
        aria-label="Y-axis property"
        options={[{ value: '', label: 'Page count' }, ...propertyOptions(getNumberProperties(properties))]}
        value={measureProperty?.property_id ?? ''}
        onValueChange={(id) =>
          onChange({ y_axis_property: id || null, y_axis_aggregation: id ? aggregation : 'count' })
        }
      />
      <BarSelect
        aria-label="Y-axis aggregation"
        options={AGGREGATIONS}
        value={aggregation}
        disabled={!measureProperty}
        onValueChange={(name) => onChange({ y_axis_aggregation: name })}
      />
      {switches.map(({ key, label, isOn }) => (
        // biome-ignore lint/a11y/noLabelWithoutControl: the kit's checkbox is the control
        <label key={key} className={styles.switch}>
          <Checkbox checked={isOn} onCheckedChange={(next) => onChange({ [key]: next })} />
          {label}
        </label>
      ))}
    </div>
  );
}
