/*
 * Supplies the line above a layout and the small controls put into it, along with the legend that
 * explains a view's colors. The parts hold no state: values and handlers come in through props,
 * and the button and select pass on what they are given. The legend derives its entries from the
 * view's format and the schema on each render.
 */
import type { ComponentProps, ReactNode } from 'react';
import { cx, NativeSelect, type NativeSelectProps } from '../../../kit';
import type { SchemaProperty, ViewFormat } from '../../../shared/databaseTypes';
import { getColorLegendEntries, getColorProperty } from '../../engine/layouts/cards';
import styles from './viewBar.module.css';

interface ViewBarProps {
  title?: string;
  /** In place of a title. */
  heading?: ReactNode;
  detail?: ReactNode;
  children?: ReactNode;
}

/** The line above a layout: what it shows on the left, its controls on the right. */
export function ViewBar({ title, heading, detail, children }: ViewBarProps) {
  // A non-empty title wins over the heading; an empty one falls back to it.
  return (
    <div className={styles.bar}>
      <div className={styles.heading}>
        {title ? <h3>{title}</h3> : heading}
        {detail && <span>{detail}</span>}
      </div>
      <div className={styles.controls}>{children}</div>
    </div>
  );
}

/**
 * The type stands before the spread props, so a caller can replace it; without one, a press does
 * not submit a surrounding form. The class name is taken out first, so that it adds to the bar's
 * own style.
 */
export function BarButton({ className, ...props }: ComponentProps<'button'>) {
  return <button type="button" className={cx(styles.button, className)} {...props} />;
}

export function BarSelect<Value extends string>({ className, ...props }: NativeSelectProps<Value>) {
  return <NativeSelect className={cx(styles.select, className)} {...props} />;
}

export const propertyOptions = (properties: readonly SchemaProperty[]) =>
  properties.map((property) => ({ value: property.property_id, label: property.property_name }));

export function Swatch({ color }: { color: string }) {
  return <span className={styles.swatch} style={{ background: color }} aria-hidden />;
}

/** What the tints of events and bars mean. */
export function ColorLegend({ format, properties }: { format: ViewFormat; properties: readonly SchemaProperty[] }) {
  // The legend is left out only when the setting is exactly false; a format that lacks it still
  // shows one.
  const property = getColorProperty(properties, format);
  const entries = getColorLegendEntries(property);
  if (!property || entries.length === 0 || format.show_color_legend === false) return null;
  return (
    <ul className={styles.legend} aria-label={`Color legend for ${property.property_name}`}>
      {entries.map(({ id, label, color }) => (
        <li key={id}>
          <Swatch color={color} />
          {label}
        </li>
      ))}
    </ul>
  );
}
