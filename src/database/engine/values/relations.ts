/*
 * Brings the stored settings of relation properties into one complete form and builds the paired
 * settings for relations of a database with itself. Both builders go through selfRelation into
 * normalizeRelationConfig, so a built relation gets the same defaults as a stored one. They only
 * return the two settings objects; creating the properties is left to the caller.
 */
import type { JsonRecord, RelationConfig } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';

export const RELATION_PRESETS = { STANDARD: 'standard', SUB_ITEMS: 'sub_items', DEPENDENCY: 'dependency' } as const;
export const DEFAULT_RELATION_LIMIT = 50;

/** The settings of a relation property with their defaults; every other stored key stays. */
export function normalizeRelationConfig(settings: unknown): RelationConfig {
  const stored = isRecord(settings) ? settings : {};
  // Either mark is enough, and both are written back below, so the two can't disagree in the
  // result: { relation_type: 'two_way' } alone also gets two_way: true.
  const twoWay = Boolean(stored.two_way) || stored.relation_type === 'two_way';
  const visible = stored.visible_related_properties;
  // '12.7' gives 12. A missing limit gives NaN and 0.5 gives 0; both fail the check for at least 1
  // below and become 50, as does Infinity.
  const limit = Math.floor(Number(stored.relation_limit));
  return {
    ...withoutMissing(stored),
    relation_preset: textOr(stored.relation_preset, RELATION_PRESETS.STANDARD),
    relation_type: twoWay ? 'two_way' : textOr(stored.relation_type, 'one_way'),
    two_way: twoWay,
    display_mode: textOr(stored.display_mode, 'page_title'),
    visible_related_properties: (Array.isArray(visible) ? visible : [visible]).filter(Boolean).map(String),
    relation_limit: limit >= 1 && Number.isFinite(limit) ? limit : DEFAULT_RELATION_LIMIT,
  };
}

function withoutMissing(record: JsonRecord): JsonRecord {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));
}

function textOr(value: unknown, fallback: string): string {
  return typeof value === 'string' && value !== '' ? value : fallback;
}

interface PresetNames {
  relationLimit?: number;
}

/** The two sides of a relation that nests the rows of a database below one another. */
export function buildSubItemRelationConfigs(
  databaseId: string,
  { childrenName, parentName, relationLimit }: PresetNames & { childrenName?: string; parentName?: string } = {},
): { parent: RelationConfig; children: RelationConfig } {
  // Each side carries the name of the opposite property: without names, parent gets 'Sub-items'
  // and children 'Parent item'. An empty name counts as none.
  const side = (role: string, reverseName: string) =>
    selfRelation(databaseId, relationLimit, {
      relation_preset: RELATION_PRESETS.SUB_ITEMS,
      sub_item_role: role,
      synced_property_name: reverseName,
    });
  return {
    parent: side('parent', childrenName || 'Sub-items'),
    children: side('children', parentName || 'Parent item'),
  };
}

/** The two sides of a relation that says which rows wait for which. */
export function buildDependencyRelationConfigs(
  databaseId: string,
  { blockingName, blockedByName, relationLimit }: PresetNames & { blockingName?: string; blockedByName?: string } = {},
): { blockedBy: RelationConfig; blocking: RelationConfig } {
  const side = (role: string, reverseName: string) =>
    selfRelation(databaseId, relationLimit, {
      relation_preset: RELATION_PRESETS.DEPENDENCY,
      dependency_role: role,
      synced_property_name: reverseName,
    });
  return {
    blockedBy: side('blocked_by', blockingName || 'Blocking'),
    blocking: side('blocking', blockedByName || 'Blocked by'),
  };
}

/**
 * The preset is spread first, so it can't replace the database, the direction or the limit. An
 * undefined limit becomes the default.
 */
function selfRelation(databaseId: string, relationLimit: number | undefined, preset: JsonRecord): RelationConfig {
  return normalizeRelationConfig({
    ...preset,
    database_id: databaseId,
    relation_type: 'two_way',
    relation_limit: relationLimit,
  });
}
