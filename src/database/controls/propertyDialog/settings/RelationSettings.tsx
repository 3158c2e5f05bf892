/*
 * Edits a relation property: its workflow, the related database, the reverse property and how
 * related rows are shown. Changes run through mergeRelationConfig, which normalizes them and
 * clears what belonged to the former database when another is chosen. The list of databases is
 * queried when the section opens and narrowed by a local search text that is not stored. Fields
 * that depend on a related database stay hidden until one is set.
 */
import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { DatabaseService } from '../../../../data/databases/DatabaseService';
import { logged } from '../../../../data/logged';
import { StateLine } from '../../../../kit';
import type { JsonRecord } from '../../../../shared/databaseTypes';
import { errorText } from '../../../../shared/errorText';
import {
  buildDependencyRelationConfigs,
  buildSubItemRelationConfigs,
  normalizeRelationConfig,
} from '../../../engine/values/relations';
import { propertyOptions } from '../../../filters';
import { CheckField, choicesOf, FieldRow, NumberField, SelectField, TextField } from '../../forms/fields';
import { mergeRelationConfig } from '../propertyDefinitions';
import type { SectionProps } from './sectionProps';
import { useRelatedProperties } from './useRelatedProperties';

const PRESETS = choicesOf({
  standard: 'Standard relation',
  sub_items: 'Parent item / sub-items',
  dependency: 'Task dependencies',
});
const DISPLAY_MODES = choicesOf({
  page_title: 'Page title',
  page_title_and_preview: 'Page title and preview',
  count: 'Count',
});

/**
 * Gives the patch for a workflow, to be merged over the current settings rather than to replace
 * them. An unknown preset is handled like the standard one.
 */
function presetConfig(preset: string, databaseId: string): JsonRecord {
  // The keys are present with the value undefined on purpose: spread over the old settings they
  // erase a role left by the former workflow. They come first, so a role that the new preset
  // brings wins over them.
  const noRoles = { sub_item_role: undefined, dependency_role: undefined };
  if (preset === 'sub_items') return { ...noRoles, ...buildSubItemRelationConfigs(databaseId).parent };
  if (preset === 'dependency') return { ...noRoles, ...buildDependencyRelationConfigs(databaseId).blockedBy };
  const oneWay = { relation_type: 'one_way', two_way: false, synced_property_name: '' };
  // The empty id drops the current database. Going from "db1" to "" counts as a new target in
  // mergeRelationConfig, so the linked property ids and the preview are reset as well, and the
  // user picks a database anew.
  return { ...noRoles, ...oneWay, relation_preset: 'standard', database_id: '' };
}

export function RelationSettings({ databaseId, config: stored, onChange }: SectionProps) {
  const config = normalizeRelationConfig(stored);
  // Merges into the stored settings, not the normalized copy; mergeRelationConfig compares the new
  // database_id with the stored one and normalizes the outcome itself.
  const change = (patch: JsonRecord) => onChange(mergeRelationConfig(stored, patch));
  const [search, setSearch] = useState('');
  const relatedProperties = useRelatedProperties(config.database_id, 'Error loading relation display properties:');
  // While loading or after a failure the list is empty, so the code below needs no special case.
  // isPending covers the first load and sets the placeholder text; isFetching is also true during
  // a retry and drives the retry button.
  const {
    data: available = [],
    error,
    isPending,
    isFetching,
    refetch,
  } = useQuery({
    queryKey: ['available-databases'],
    // Nothing is kept between openings: with staleTime and gcTime at 0, a database created
    // meanwhile shows up. A failure is reported at once instead of being retried in silence, and
    // networkMode 'always' lets the query run even when the browser reports being offline.
    queryFn: () => logged('Error loading available databases:', () => DatabaseService.getAvailableDatabases()),
    staleTime: 0,
    gcTime: 0,
    retry: false,
    networkMode: 'always',
  });

  const all = available.map(({ id, title }) => ({ value: id, label: title }));
  // The other workflows offer the current database first, under the label "This database". It is
  // filtered out of the rest so that it does not appear twice.
  const offered =
    config.relation_preset === 'standard'
      ? all
      : [{ value: databaseId, label: 'This database' }, ...all.filter(({ value }) => value !== databaseId)];
  const wanted = search.trim().toLowerCase();
  // The chosen database stays in the list whatever is searched for, or the select would have no
  // option for its value. With "Projects" chosen, the search "ta" leaves "Projects" and "Tasks".
  // An empty search matches every label.
  const databases = offered.filter(
    ({ value, label }) => value === config.database_id || label.toLowerCase().includes(wanted),
  );

  // The check box writes two_way and relation_type in one patch, as both express the same fact and
  // must agree. The preview is stored as a list, of which this field reads and writes a single
  // entry.
  return (
    <>
      <SelectField
        label="Relation workflow"
        options={PRESETS}
        value={config.relation_preset}
        onValueChange={(preset) => change(presetConfig(preset, databaseId))}
      />
      <FieldRow>
        <TextField
          label="Search related databases"
          type="search"
          placeholder="Search databases..."
          value={search}
          onChange={setSearch}
        />
        <SelectField
          label="Related Database"
          options={[{ value: '', label: isPending ? 'Loading databases...' : 'Select a database...' }, ...databases]}
          value={config.database_id ?? ''}
          onValueChange={(database_id) => change({ database_id })}
        />
      </FieldRow>
      {error && (
        <StateLine state="failed" isRetrying={isFetching} onRetry={refetch}>
          {errorText(error, 'Could not load databases.')}
        </StateLine>
      )}
      {config.database_id && (
        <>
          <CheckField
            label="Show on related database"
            checked={config.two_way}
            onChange={(two_way) => change({ two_way, relation_type: two_way ? 'two_way' : 'one_way' })}
          />
          {config.two_way && (
            <TextField
              label="Reverse property name"
              placeholder="Name for the reverse relation"
              value={config.synced_property_name ?? ''}
              onChange={(synced_property_name) => change({ synced_property_name })}
            />
          )}
          <FieldRow>
            <SelectField
              label="Display as"
              options={DISPLAY_MODES}
              value={config.display_mode}
              onValueChange={(display_mode) => change({ display_mode })}
            />
            <SelectField
              label="Preview related property"
              options={[{ value: '', label: 'No preview property' }, ...propertyOptions(relatedProperties)]}
              value={config.visible_related_properties[0] ?? ''}
              onValueChange={(id) => change({ visible_related_properties: [id] })}
            />
            <NumberField
              label="Visible relation limit"
              min={1}
              max={100}
              value={config.relation_limit}
              onChange={(relation_limit) => change({ relation_limit })}
            />
          </FieldRow>
        </>
      )}
    </>
  );
}
