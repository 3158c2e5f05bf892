/*
 * Holds the settings forms for number, unique ID and place properties. Each form normalizes the
 * record it receives, shows its fields from the result, and normalizes again when a field's patch
 * is merged in, so onChange gets a complete record. The unique ID form also asks the database for
 * the next number, so that its field and preview reflect the existing rows as well as the
 * settings.
 */
import { useQuery } from '@tanstack/react-query';
import { DatabaseService } from '../../../../data/databases/DatabaseService';
import { logged } from '../../../../data/logged';
import { buildUniqueIdValue, normalizeUniqueIdConfig } from '../../../engine/rows/rows';
import { normalizeNumberConfig } from '../../../engine/values/format';
import { normalizePlaceConfig } from '../../../engine/values/values';
import { CheckField, choicesOf, FieldRow, Hint, NumberField, SelectField, TextField } from '../../forms/fields';
import type { SectionProps } from './sectionProps';

const NUMBER_FORMAT_CHOICES = choicesOf({
  number: 'Number',
  number_with_commas: 'Number with commas',
  percent: 'Percent',
  dollar: 'Dollar',
  euro: 'Euro',
  pound: 'Pound',
  yen: 'Yen',
  progress_bar: 'Progress bar',
  progress_ring: 'Progress ring',
});

export function NumberSettings({ config: stored, onChange }: SectionProps) {
  const config = normalizeNumberConfig(stored);
  // Patches are merged over the normalized config, not the stored one, so defaults filled in on
  // reading are written with the first change.
  const change = (patch: object) => onChange(normalizeNumberConfig({ ...config, ...patch }));
  return (
    <FieldRow>
      <SelectField
        label="Number Format"
        options={NUMBER_FORMAT_CHOICES}
        value={config.format}
        onValueChange={(format) => change({ format })}
      />
      <NumberField
        label="Decimal places"
        min={0}
        max={6}
        placeholder="As entered"
        value={config.precision ?? ''}
        onChange={(precision) => change({ precision })}
      />
      {config.format.startsWith('progress_') && (
        <NumberField
          label="Progress max"
          min={0.000001}
          step="any"
          value={config.progress_max}
          onChange={(progress_max) => change({ progress_max })}
        />
      )}
    </FieldRow>
  );
}

/**
 * While the property is still being made, stored is undefined. The id is then empty, the query
 * stays off, and the settings alone decide the next number.
 */
export function UniqueIdSettings({ databaseId, config: settings, stored, onChange }: SectionProps) {
  const config = normalizeUniqueIdConfig(settings);
  const id = stored?.property_id ?? '';
  // The fallback of 1 applies while loading, after a failure and while the query is off. The
  // larger number wins below: settings of 3 with 8 from the rows show 8, and with the fallback
  // they show 3.
  const { data: nextOfRows = 1 } = useQuery({
    queryKey: ['next-number', databaseId, id],
    queryFn: () => logged('Error loading the next number:', () => DatabaseService.getNextNumber(databaseId, id)),
    enabled: stored?.property_type === 'unique_id',
    staleTime: 0,
    gcTime: 0,
  });
  // No number is given twice, whatever the settings say.
  const next = Math.max(config.next_number, nextOfRows);
  // Spreads config and not the raised next, so editing the prefix does not write the number that
  // came from the rows into the settings.
  const change = (patch: object) => onChange(normalizeUniqueIdConfig({ ...config, ...patch }));
  // Fractions are cut off, and whatever does not leave a positive number becomes 1: 7.9 gives 7,
  // while 0, -4 and NaN give 1.
  const changeStart = (typed: number) => {
    const start_number = Math.trunc(typed) > 0 ? Math.trunc(typed) : 1;
    // The next number follows the start only while the two are equal. With both at 1, typing 100
    // sets both to 100; with start 1 and next 5, next stays 5.
    change({ start_number, ...(config.next_number === config.start_number && { next_number: start_number }) });
  };
  return (
    <>
      <FieldRow>
        <TextField label="Prefix" placeholder="TASK-" value={config.prefix} onChange={(prefix) => change({ prefix })} />
        <NumberField label="Start number" min={1} value={config.start_number} onChange={changeStart} />
        <NumberField label="Next number" min={1} value={next} onChange={(next_number) => change({ next_number })} />
      </FieldRow>
      <Hint>Preview: {buildUniqueIdValue({ config, number: next }).display}</Hint>
    </>
  );
}

export function PlaceSettings({ config: stored, onChange }: SectionProps) {
  const config = normalizePlaceConfig(stored);
  const change = (patch: object) => onChange(normalizePlaceConfig({ ...config, ...patch }));
  return (
    <>
      <TextField
        label="Default country"
        placeholder="US"
        value={config.default_country}
        onChange={(default_country) => change({ default_country })}
      />
      <CheckField
        label="Store coordinates"
        checked={config.include_coordinates}
        onChange={(include_coordinates) => change({ include_coordinates })}
      />
    </>
  );
}
