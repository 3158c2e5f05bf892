/*
 * Lets the user choose a relation, a property of the database it points to, and a calculation. The
 * chosen relation decides whose properties are loaded, and the chosen property decides which
 * calculations are listed. No choice is held in local state: each one goes out through onChange as
 * a whole settings record and is read again from config. An effect makes the first relation and
 * property choices in two steps, since the second needs the properties that the first causes to
 * load.
 */
import { useEffect } from 'react';
import { propertyOptions } from '../../../filters';
import { Hint, SelectField } from '../../forms/fields';
import { getRollupFunctionOptions } from '../propertyDefinitions';
import type { SectionProps } from './sectionProps';
import { useRelatedProperties } from './useRelatedProperties';

export function RollupSettings({ config, others, onChange }: SectionProps) {
  const relations = others.filter(({ property_type }) => property_type === 'relation');
  // Undefined when nothing is chosen or the stored relation is no longer among the properties. No
  // database id is then passed on, so no properties are loaded.
  const relation = relations.find(({ property_id }) => property_id === config.relation_property_id);
  const targets = useRelatedProperties(relation?.property_config.database_id, 'Error loading rollup properties:');
  const findTarget = (id: unknown) => targets.find(({ property_id }) => property_id === id);
  const target = findTarget(config.rollup_property_id);

  const chooseRelation = (id: string) =>
    // The old target belongs to another database.
    onChange({ ...config, relation_property_id: id, rollup_property_id: undefined });
  const chooseTarget = (id: string) => {
    // Keeps the calculation if the new property also offers it, and otherwise falls back to
    // counting.
    const isOffered = getRollupFunctionOptions(findTarget(id)).some(({ value }) => value === config.function);
    onChange({ ...config, rollup_property_id: id, function: isOffered ? config.function : 'count_all' });
  };

  // Without a relation and a property a rollup has no values, so each starts with one. An emptied choice is "" and stays.
  const firstRelationId = config.relation_property_id === undefined && relations[0]?.property_id;
  // Stays empty while the properties load, because targets is then an empty list. Prefers the
  // title property to the first one.
  const firstTargetId =
    relation &&
    config.rollup_property_id === undefined &&
    (targets.find(({ property_type }) => property_type === 'title') ?? targets[0])?.property_id;
  // Runs after every render but writes only while an id is undefined, so it stops by itself. The
  // two writes never happen together: without a relation id there is no relation, and so no first
  // target. Otherwise the second would overwrite the first, as both spread the same config.
  useEffect(() => {
    if (firstRelationId) chooseRelation(firstRelationId);
    if (firstTargetId) chooseTarget(firstTargetId);
  });

  return (
    <>
      <SelectField
        label="Relation Property"
        options={[{ value: '', label: 'Select relation property...' }, ...propertyOptions(relations)]}
        value={relation?.property_id ?? ''}
        onValueChange={chooseRelation}
      />
      {relation && (
        <SelectField
          label="Property to Rollup"
          options={[
            { value: '', label: 'Select property...' },
            ...targets.map((one) => ({ value: one.property_id, label: `${one.property_name} (${one.property_type})` })),
          ]}
          value={target?.property_id ?? ''}
          onValueChange={chooseTarget}
        />
      )}
      <SelectField
        label="Calculate"
        options={getRollupFunctionOptions(target).map(({ value, label, description }) => ({
          value,
          label: `${label} - ${description}`,
        }))}
        value={String(config.function || 'count_all')}
        onValueChange={(id) => onChange({ ...config, function: id })}
      />
      {target && (
        <Hint>
          Showing calculations compatible with {target.property_name} ({target.property_type}).
        </Hint>
      )}
    </>
  );
}
