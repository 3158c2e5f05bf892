/*
 * Turns the setting descriptions from layoutControls into form elements. LayoutSettings reads the
 * current view and the schema, and Control picks an element by the description's `kind`. A change
 * calls that description's own `patch`, and the resulting format keys travel up through onChange
 * to queueViewFormatUpdate. No component here keeps a value of its own, so what is shown follows
 * the stores.
 */
import { ArrowDown, ArrowUp } from 'lucide-react';
import { useId } from 'react';
import { useStore } from 'zustand';
import { Checkbox, NativeSelect } from '../../../kit';
import type { SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { PropertyTypeIcon } from '../../cells/PropertyTypeIcon';
import { toggleItem } from '../../engine/layouts/viewFormats';
import { moveItem } from '../../engine/values/options';
import { getNonTitleProperties } from '../../engine/values/propertyLists';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import styles from './layout.module.css';
import { type LayoutControl, layoutControls } from './layoutControls';

interface ControlProps<Control = LayoutControl> {
  control: Control;
  properties: readonly SchemaProperty[];
  onChange: (patch: ViewFormat) => void;
}
/**
 * Narrows the union to the members whose value is a list of ids, which are the kinds 'properties'
 * and 'order'.
 */
type ListProps = ControlProps<Extract<LayoutControl, { value: string[] }>>;

/**
 * Offers every property it is given, checked where its id is in `control.value`. A toggle hands
 * the complete new id list to `patch`, not just the id that changed.
 */
function PreviewProperties({ control, properties, onChange }: ListProps) {
  if (properties.length === 0) return null;
  return (
    <fieldset className={styles.group}>
      <legend>{control.label}</legend>
      {properties.map(({ property_id: id, property_name, property_type }) => (
        // biome-ignore lint/a11y/noLabelWithoutControl: the kit's checkbox is the control
        <label key={id} className={styles.line}>
          <PropertyTypeIcon type={property_type} />
          <span className={styles.label}>{property_name}</span>
          <Checkbox
            checked={control.value.includes(id)}
            onCheckedChange={() => onChange(control.patch(toggleItem(control.value, id)))}
          />
        </label>
      ))}
    </fieldset>
  );
}

/**
 * Moves a property past its visible neighbor. Positions are looked up in the full id list, which
 * can hold ids that are not shown: with ids [a, x, b] and x not shown, Down on a asks for a move
 * from 0 to 2, not to 1. The first row has no neighbor above and the last none below, which
 * disables those buttons.
 */
function PreviewOrder({ control, properties, onChange }: ListProps) {
  const ids = control.value;
  // Follows the order of the ids rather than that of the schema. An id without a match, such as
  // the title's, yields an empty array, which flatMap drops.
  const shown = ids.flatMap((id) => properties.find(({ property_id }) => property_id === id) ?? []);
  if (shown.length === 0) return null;
  return (
    <fieldset className={styles.group}>
      <legend>{control.label}</legend>
      {shown.map(({ property_id: id, property_name }, index) => (
        <div key={id} className={styles.line}>
          <span className={styles.label}>{property_name}</span>
          {[
            { name: 'Up', Icon: ArrowUp, neighbor: shown[index - 1] },
            { name: 'Down', Icon: ArrowDown, neighbor: shown[index + 1] },
          ].map(({ name, Icon, neighbor }) => (
            <button
              key={name}
              type="button"
              className={styles.move}
              title={name}
              aria-label={`${name}: ${property_name}`}
              disabled={!neighbor}
              onClick={() =>
                neighbor && onChange(control.patch(moveItem(ids, ids.indexOf(id), ids.indexOf(neighbor.property_id))))
              }
            >
              <Icon size={14} aria-hidden />
            </button>
          ))}
        </div>
      ))}
    </fieldset>
  );
}

function Control({ control, properties, onChange }: ControlProps) {
  // Stands before the switch because hooks must run in the same order on every render, though just
  // the select branch uses the id.
  const id = useId();
  switch (control.kind) {
    // The aria-label takes precedence over the visible label for assistive technology, so a
    // control labelled "X-axis" can be announced as "Chart X-axis".
    case 'select':
      return (
        <div className={styles.line}>
          <label className={styles.label} htmlFor={id}>
            {control.label}
          </label>
          <NativeSelect
            id={id}
            className={styles.select}
            aria-label={control.name ?? control.label}
            options={control.choices}
            value={control.value}
            disabled={control.isDisabled}
            onValueChange={(value) => onChange(control.patch(value))}
          />
        </div>
      );
    case 'checkbox':
      return (
        // biome-ignore lint/a11y/noLabelWithoutControl: the kit's checkbox is the control
        <label className={styles.line}>
          <span className={styles.label}>{control.label}</span>
          <Checkbox checked={control.value} onCheckedChange={(value) => onChange(control.patch(value))} />
        </label>
      );
    case 'properties':
      return <PreviewProperties control={control} properties={properties} onChange={onChange} />;
    case 'order':
      return <PreviewOrder control={control} properties={properties} onChange={onChange} />;
  }
}

/** The settings of the current view's layout. */
export function LayoutSettings() {
  const { views, schema, actions } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const properties = useStore(schema, (state) => state.properties);
  // Comes after the hooks, which must run even when there is no current view.
  if (!view) return null;
  // The descriptions are built from the full schema, while the preview lists get it without the
  // title. They are rebuilt on each render, so a patch that depends on other format keys sees the
  // format of that render.
  return layoutControls(view.view_type, view.format, properties).map((control) => (
    <Control
      key={control.label}
      control={control}
      properties={getNonTitleProperties(properties)}
      onChange={(patch) => void actions.queueViewFormatUpdate(patch)}
    />
  ));
}
