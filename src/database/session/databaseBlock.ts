import { BLOCK_TYPES } from '../../shared/blocks/blockTypes';
import type { DatabaseAccessConfig, SchemaProperty } from '../../shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../shared/json';
import type { JsonRecord } from '../../shared/records';
import { normalizeDatabaseAccessConfig } from '../engine/rows/access';
import { extractTextFromRichText } from '../engine/values/text';
import type { HostState } from './stores/hostStore';

const propertiesOf = ({ data, saved, unsaved }: HostState): JsonRecord =>
  Object.assign({}, asRecord(data.properties), saved, ...unsaved);

const richTextToTrimmedText = (value: unknown): string => extractTextFromRichText(value).trim();

const DEFAULT_DATABASE_NAME = 'New table';

export const databaseNameOf = (host: HostState): string =>
  richTextToTrimmedText(propertiesOf(host).title) || DEFAULT_DATABASE_NAME;

/** Nobody has named the database yet. */
export const isDefaultName = (name: string): boolean =>
  name === DEFAULT_DATABASE_NAME || name === BLOCK_TYPES.database.fields.properties.title;

export const databaseDescriptionOf = (host: HostState): string => richTextToTrimmedText(propertiesOf(host).description);

/** The places that may hold a setting of the database, in order of precedence. */
function settingRecords(host: HostState): JsonRecord[] {
  const properties = propertiesOf(host);
  return [
    ...host.unsaved.map(({ metadata }) => asRecord(metadata)).toReversed(),
    asRecord(host.saved.metadata),
    asRecord(host.database?.metadata),
    asRecord(asRecord(host.database?.properties).metadata),
    asRecord(host.data.metadata),
    asRecord(properties.metadata),
    properties,
  ];
}

/** One of the settings that a database keeps beside its title. */
export function databaseSetting(host: HostState, key: string): unknown {
  return settingRecords(host)
    .map((record) => record[key])
    .find((value) => value !== undefined && value !== null);
}

export const isHomeDatabase = (host: HostState): boolean => Boolean(databaseSetting(host, 'is_talvodocs_home'));

export const defaultTemplateIdOf = (host: HostState): string | null =>
  nonEmptyText(databaseSetting(host, 'default_template_id'));

export const databaseAccessOf = (host: HostState, schema: readonly SchemaProperty[]): DatabaseAccessConfig =>
  normalizeDatabaseAccessConfig(databaseSetting(host, 'database_access'), schema);

/** For access that was read anew: it includes what was saved here, and what another window has changed since. */
export const withoutAccess = (saved: JsonRecord): JsonRecord => ({
  ...saved,
  metadata: { ...asRecord(saved.metadata), database_access: undefined },
});

/** A typed name as it is stored: without markup, on one line. */
export const cleanDatabaseName = (text: string): string =>
  text
    .replace(/<[^>]*>/g, '')
    .replace(/&nbsp;|\r\n|\r|\n/g, ' ')
    .trim() || 'Untitled Database';
