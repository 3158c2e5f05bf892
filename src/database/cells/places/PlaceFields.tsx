/*
 * Draws the inputs for a place and keeps no state of its own: each keystroke hands the parent a
 * new record, which comes back as `value`. Coordinates appear only if the settings include them.
 */
import { type ComponentProps, useId } from 'react';
import { Input } from '../../../kit';
import type { JsonRecord } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { normalizePlaceConfig } from '../../engine/values/values';
import styles from './places.module.css';

interface PlaceFieldsProps {
  id?: string;
  /** A place, or a text that is taken as its address. */
  value: unknown;
  config?: unknown;
  /** Gets the whole record after each change, its fields as they were typed. */
  onChange: (place: JsonRecord) => void;
  disabled?: boolean;
}

export function PlaceFields({ id: givenId, value, config, onChange, disabled = false }: PlaceFieldsProps) {
  // Hooks have to run on every render, so an id is made even when one is given.
  const ownId = useId();
  const id = givenId ?? ownId;
  // A plain text such as `Main Street 1` becomes the address, and the first change then turns the
  // value into a record.
  const place = isRecord(value) ? value : value ? { address: value } : {};
  const { include_coordinates: hasCoordinates } = normalizePlaceConfig(config);
  // Compares explicitly because 0 is a valid coordinate and must count as filled.
  const isFilled = (key: string) => place[key] !== undefined && place[key] !== null && place[key] !== '';

  // `input` is spread first, so it cannot replace the id, value or handler set here.
  const field = (key: string, fieldId: string, label: string, input: ComponentProps<'input'> = {}) => (
    <div className={styles.field}>
      <label htmlFor={fieldId}>{label}</label>
      <Input
        {...input}
        id={fieldId}
        disabled={disabled}
        value={isFilled(key) ? String(place[key]) : ''}
        onChange={(event) => onChange({ ...place, [key]: event.target.value })}
      />
    </div>
  );
  // Without `any` the browser's check would accept whole steps only and refuse 38.7.
  const coordinate = { type: 'number', step: 'any' };

  return (
    <div className={styles.fields}>
      {field('name', `${id}-name`, 'Place name')}
      {field('address', id, 'Address')}
      {hasCoordinates && (
        <>
          <div className={styles.pair}>
            {field('latitude', `${id}-latitude`, 'Latitude', {
              ...coordinate,
              min: -90,
              max: 90,
              required: isFilled('longitude'),
            })}
            {field('longitude', `${id}-longitude`, 'Longitude', {
              ...coordinate,
              min: -180,
              max: 180,
              required: isFilled('latitude'),
            })}
          </div>
          <p className={styles.note}>
            Enter both coordinates to show this place on the map. An address alone is not mapped automatically.
          </p>
        </>
      )}
    </div>
  );
}
