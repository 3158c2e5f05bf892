/*
 * Stores relations between databases and the links between their rows. A two-way relation is two
 * properties and two records in `relations`, one for each side, which name each other by
 * `to_property_id`; each record has links of its own, mirrored when the sides are paired. Saving a
 * property leads through `syncRelationProperty`, which creates, renames, rejoins or removes the
 * other side and lets `connect` write the outcome to both the settings and the record. Link
 * changes come in as pairs, are resolved to relation records, and are then stored or deleted
 * together. Many steps build on earlier ones, so callers should run them in one transaction.
 */
import { randomBytes } from 'node:crypto';
import { freeName } from '../../../src/database/engine/layouts/visibility';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import { extractTitleFromProperties } from '../../../src/shared/titles';
import type { Sql } from '../../database/database';
import { ApiFailure } from '../frame';
import { withNamesFollowing } from './followedNames';

/**
 * A row of `database_schemas`. The functions here change `property_config` on the object they are
 * given, so after a sync the caller's object holds the settings that `connect` stored.
 */
export interface StoredProperty {
  database_id: string;
  property_id: string;
  property_name: string;
  property_type: string;
  property_config: JsonRecord;
  property_position: number;
}

/**
 * `createReverse` also inserts by this list, with its values in the same order, so a column moved
 * or added here has to be moved or added there.
 */
export const PROPERTY_COLUMNS =
  'database_id, property_id, property_name, property_type, property_config, property_position';

/**
 * `to_property_id` is set while the two sides are paired. `released_property_id` remembers the
 * other side after a release, for `rejoinReverse` to find.
 */
interface Relation {
  id: string;
  to_database_id: string;
  to_property_id: string | null;
  released_property_id: string | null;
}

const RELATION_COLUMNS = 'id, to_database_id, to_property_id, released_property_id';

/**
 * Three random bytes give six hex digits, of which five are kept: ids made within the same
 * millisecond still have 16^5, or 1,048,576, endings to differ by.
 */
export const newPropertyId = () => `prop_${Date.now()}_${randomBytes(3).toString('hex').slice(0, 5)}`;

/**
 * Makes the stored relations agree with a property that was just saved: one record for the relation, and for a two-way
 * one the reverse property in the related database. Gives the other databases whose properties changed.
 */
export async function syncRelationProperty(sql: Sql, property: StoredProperty): Promise<string[]> {
  // A property that is no relation any more keeps its links, in case it becomes one again.
  if (property.property_type !== 'relation') {
    return releaseReverse(
      sql,
      await findRelation(sql, property.database_id, property.property_id),
      property.database_id,
    );
  }
  const config = property.property_config;
  // A static import has no target, even if its settings name a database. A record it had before is
  // deleted below and no new one is made.
  const target = config.imported_static === true ? null : nonEmptyText(config.database_id);
  const twoWay = Boolean(config.two_way) || config.relation_type === 'two_way';

  let relation = await findRelation(sql, property.database_id, property.property_id);
  const changed = new Set<string>();
  // The relation now points elsewhere or nowhere. If it went from database A to B, its reverse in
  // A is removed and A is reported as changed, then the record is made anew for B.
  if (relation && relation.to_database_id !== target) {
    if (await removeReverse(sql, relation)) changed.add(relation.to_database_id);
    await sql.query('delete from talvo_mindra.relations where id = $1', [relation.id]);
    relation = undefined;
    // The former id belonged to a property of the earlier target, so it must not be handed to a
    // reverse in the new one.
    delete config.former_reverse_id;
  }
  if (target) {
    relation ??= await createRelation(sql, property, target);
    if (!twoWay) {
      if (await removeReverse(sql, relation)) {
        changed.add(target);
        // `removeReverse` changes only what is stored, so `relation` still has the id. It must be
        // noted before `connect`, which saves the settings; `createReverse` takes it up if the
        // relation becomes two-way again.
        config.former_reverse_id = relation.to_property_id;
      }
      // This runs for every save of a one-way relation, also when there was no reverse, so that
      // settings left from a pairing are cleared.
      await connect(sql, property, null);
    } else if (relation.to_property_id) {
      // The sides are paired already, so only their names can need an update.
      if (await renameReverse(sql, property, relation)) changed.add(target);
      await connect(sql, property, relation.to_property_id);
    } else {
      // A side that was released earlier is preferred, since it still has its links. Only when
      // none fits is a new property made.
      const reverseId =
        (await rejoinReverse(sql, property, relation)) ?? (await createReverse(sql, property, relation));
      await connect(sql, property, reverseId);
      changed.add(target);
    }
  }
  // In a relation of a database to itself the target is the property's own database, which is not
  // among the others to report.
  changed.delete(property.database_id);
  return [...changed];
}

/**
 * Releases the other side before the record goes, so that side stays as a one-way relation. The
 * property's own row in `database_schemas` is not touched here.
 */
export async function deleteRelationProperty(sql: Sql, databaseId: string, propertyId: string): Promise<string[]> {
  const relation = await findRelation(sql, databaseId, propertyId);
  const changed = await releaseReverse(sql, relation, databaseId);
  if (relation) await sql.query('delete from talvo_mindra.relations where id = $1', [relation.id]);
  return changed;
}

/** When one side of a two-way relation goes, the other stays as a one-way relation with its links. */
async function releaseReverse(sql: Sql, relation: Relation | undefined, databaseId: string): Promise<string[]> {
  // Without a record, or with one that is not paired, there is nothing to release and no database
  // to report.
  const reverse = relation && (await disconnect(sql, relation));
  if (!reverse) return [];
  await connect(sql, reverse, null);
  // The record outlives the release when a property only changes its type. This note lets a later
  // sync pair the same two properties again.
  await sql.query('update talvo_mindra.relations set released_property_id = $2 where id = $1', [
    relation.id,
    reverse.property_id,
  ]);
  return reverse.database_id === databaseId ? [] : [reverse.database_id];
}

/** Pairs a relation with the side that it was released from, whose links people have seen and changed since. */
async function rejoinReverse(sql: Sql, property: StoredProperty, relation: Relation): Promise<string | undefined> {
  const reverse = await findProperty(sql, relation.to_database_id, relation.released_property_id ?? '');
  const own =
    reverse?.property_type === 'relation' && (await findRelation(sql, reverse.database_id, reverse.property_id));
  // Since the release the other side may have been paired anew or pointed at another database.
  // Then it is left alone, and the caller creates a fresh reverse.
  if (!own || own.to_property_id || own.to_database_id !== property.database_id) return undefined;
  // The other side's links win. If this side has A to X and A to Y, and the other has X to A and Z
  // to A, then A to Y is deleted here and the copy below adds A to Z.
  await sql.query(
    `delete from talvo_mindra.relation_links link where relation_id = $1 and not exists (
       select from talvo_mindra.relation_links seen
       where relation_id = $2 and from_page_id = link.to_page_id and to_page_id = link.from_page_id)`,
    [relation.id, own.id],
  );
  await copyLinksBack(sql, own.id, relation.id);
  // Either may have got another name meanwhile. With the earlier one in its settings, the next change would bring it back.
  property.property_config.synced_property_name = reverse.property_name;
  reverse.property_config.synced_property_name = property.property_name;
  // Only the other side is written here. The caller connects `property` itself with the id that is
  // returned.
  await connect(sql, reverse, property.property_id);
  return reverse.property_id;
}

/** Gives a relation the links of its other side. */
const copyLinksBack = (sql: Sql, fromId: string, toId: string | undefined) =>
  sql.query(
    `insert into talvo_mindra.relation_links (relation_id, from_page_id, to_page_id)
     select $1, to_page_id, from_page_id from talvo_mindra.relation_links where relation_id = $2 order by created_time
     on conflict (relation_id, from_page_id, to_page_id) do nothing`,
    [toId, fromId],
  );

/**
 * Finds the record by the side it starts from. The record of the other side has the two databases
 * the other way round and is not found by this.
 */
async function findRelation(sql: Sql, databaseId: string, propertyId: string): Promise<Relation | undefined> {
  const [relation] = await sql.query<Relation>(
    `select ${RELATION_COLUMNS} from talvo_mindra.relations
     where from_database_id = $1 and from_property_id = $2`,
    [databaseId, propertyId],
  );
  return relation;
}

async function findProperty(sql: Sql, databaseId: string, propertyId: string): Promise<StoredProperty | undefined> {
  const [property] = await sql.query<StoredProperty>(
    `select ${PROPERTY_COLUMNS} from talvo_mindra.database_schemas where database_id = $1 and property_id = $2`,
    [databaseId, propertyId],
  );
  return property;
}

async function createRelation(sql: Sql, property: StoredProperty, target: string): Promise<Relation> {
  // The target is checked before the insert, so an id that is unknown or belongs to a block of
  // another type is answered with a 400.
  const [database] = await sql.query(`select id from talvo_mindra.blocks where id = $1 and type = 'database'`, [
    target,
  ]);
  if (!database) throw new ApiFailure(400, 'The related database does not exist.', 'related_database_not_found');
  const [relation] = await sql.query<Relation>(
    `insert into talvo_mindra.relations (from_database_id, from_property_id, to_database_id) values ($1, $2, $3)
     returning ${RELATION_COLUMNS}`,
    [property.database_id, property.property_id, target],
  );
  if (!relation) throw new Error('The relation was not stored.');
  return relation;
}

/** Writes into a relation property's settings which property shows its other side; none makes it one-way. */
async function connect(sql: Sql, property: StoredProperty, reverseId: string | null): Promise<void> {
  // Both ids are taken out first and put back only for a pair, so a relation that becomes one-way
  // keeps no trace of the property it was paired with.
  const { to_property_id: _to, synced_property_id: _synced, ...config } = property.property_config;
  const type = reverseId ? 'two_way' : 'one_way';
  // The settings become a new object. What a caller changes afterwards on a reference to the
  // earlier one is not stored.
  property.property_config = {
    ...config,
    relation_type: type,
    two_way: reverseId !== null,
    ...(reverseId ? { to_property_id: reverseId, synced_property_id: reverseId } : {}),
  };
  await sql.query(
    `update talvo_mindra.database_schemas set property_config = $3::jsonb, updated_at = now()
     where database_id = $1 and property_id = $2`,
    [property.database_id, property.property_id, storedJson(property.property_config)],
  );
  // The record has to agree with the settings: the next sync decides by its `to_property_id`
  // whether the sides are paired.
  await sql.query(
    `update talvo_mindra.relations set relation_type = $3, to_property_id = $4
     where from_database_id = $1 and from_property_id = $2`,
    [property.database_id, property.property_id, type, reverseId],
  );
}

/**
 * The role that the reverse side gets: where one side is `parent`, the other is `children`. A role
 * that is not listed gives undefined and is left out of the new settings.
 */
const OTHER_ROLE: Readonly<Record<string, string>> = {
  parent: 'children',
  children: 'parent',
  blocked_by: 'blocking',
  blocking: 'blocked_by',
};

/** Tables that list their columns get a new one, wherever it was made. */
export const showInTables = (sql: Sql, databaseId: string, propertyId: string) =>
  sql.query(
    `update talvo_mindra.database_views set updated_at = now(),
       config = jsonb_set(config, '{visible_properties}', (config -> 'visible_properties') || to_jsonb($2::text))
     where database_id = $1 and view_type = 'table' and jsonb_typeof(config -> 'visible_properties') = 'array'
       and not config -> 'visible_properties' ? $2::text`,
    [databaseId, propertyId],
  );

/**
 * Makes the property in the related database, then its record, then its links. It gives back the
 * id only; the caller still has to connect the first side to it.
 */
async function createReverse(sql: Sql, property: StoredProperty, relation: Relation): Promise<string> {
  const config = property.property_config;
  const [source] = await sql.query<{ properties: JsonRecord }>(
    'select properties from talvo_mindra.blocks where id = $1',
    [property.database_id],
  );
  const taken = await sql.query<Pick<StoredProperty, 'property_id' | 'property_name' | 'property_position'>>(
    'select property_id, property_name, property_position from talvo_mindra.database_schemas where database_id = $1',
    [relation.to_database_id],
  );
  // The name asked for comes first, and the title of the property's own database stands in for it.
  // `freeName` is given the names in use there.
  const wanted = nonEmptyText(config.synced_property_name) ?? extractTitleFromProperties(source?.properties);
  const name = freeName(wanted, new Set(taken.map((entry) => entry.property_name)));

  // Rollups, formulas and views over a reverse side that was hidden for a while find it again.
  const formerId = nonEmptyText(config.former_reverse_id);
  // The former id is used again only if no property of the related database has it by now.
  const isFree = formerId && !taken.some(({ property_id }) => property_id === formerId);
  const reverseId = isFree ? formerId : newPropertyId();
  const roles = Object.fromEntries(
    ['sub_item_role', 'dependency_role']
      .map((key) => [key, OTHER_ROLE[String(config[key])]] as const)
      .filter((entry) => entry[1] !== undefined),
  );
  // The new property goes last: after positions 0, 1 and 4 it gets 5. The -1 makes it 0 in a
  // database that has no properties yet.
  await sql.query(
    `insert into talvo_mindra.database_schemas (${PROPERTY_COLUMNS}) values ($1, $2, $3, 'relation', $4::jsonb, $5)`,
    [
      relation.to_database_id,
      reverseId,
      name,
      storedJson({
        relation_preset: config.relation_preset ?? 'standard',
        ...roles,
        database_id: property.database_id,
        relation_type: 'two_way',
        two_way: true,
        synced_property_name: property.property_name,
        to_property_id: property.property_id,
        synced_property_id: property.property_id,
        display_mode: 'page_title',
        visible_related_properties: [],
        relation_limit: config.relation_limit ?? 50,
      }),
      Math.max(-1, ...taken.map((entry) => entry.property_position)) + 1,
    ],
  );
  // It was asked for with "Show on related database".
  await showInTables(sql, relation.to_database_id, reverseId);
  // Only the id is returned, so the other fields of `reverse` are not filled in, whatever its type
  // says.
  const [reverse] = await sql.query<Relation>(
    `insert into talvo_mindra.relations (from_database_id, from_property_id, to_database_id, to_property_id, relation_type)
     values ($1, $2, $3, $4, 'two_way') returning id`,
    [relation.to_database_id, reverseId, property.database_id, property.property_id],
  );
  // Links made while the relation was one-way show on the new side at once: A to X is copied as X
  // to A.
  await copyLinksBack(sql, relation.id, reverse?.id);
  return reverseId;
}

/** Each side's settings know the other side's name; a change of either name shows on both. */
async function renameReverse(sql: Sql, property: StoredProperty, relation: Relation): Promise<boolean> {
  const reverse = await findProperty(sql, relation.to_database_id, relation.to_property_id ?? '');
  if (!reverse) return false;
  // If the settings give no name for the other side, it keeps the one it has.
  const name = nonEmptyText(property.property_config.synced_property_name) ?? reverse.property_name;
  // Both names agree already. Giving false keeps the related database out of the list of changed
  // ones.
  if (name === reverse.property_name && reverse.property_config.synced_property_name === property.property_name) {
    return false;
  }
  // The name changes in the related database, so it is that database's id that is passed along.
  // The settings are merged with `||`, which leaves all but `synced_property_name` as they were.
  await withNamesFollowing(sql, reverse.database_id, () =>
    sql.query(
      `update talvo_mindra.database_schemas set property_name = $3,
       property_config = property_config || jsonb_build_object('synced_property_name', $4::text), updated_at = now()
     where database_id = $1 and property_id = $2`,
      [reverse.database_id, reverse.property_id, name, property.property_name],
    ),
  );
  return true;
}

/** Unpairs the two sides of a relation, so that removing one's links leaves the other's alone. */
async function disconnect(sql: Sql, relation: Relation): Promise<StoredProperty | undefined> {
  // A one-way relation has no other side to unpair.
  if (!relation.to_property_id) return undefined;
  // Both records are cleared, the given one by its id and the other by its own database and
  // property. The `relation` object keeps its `to_property_id`, which callers read afterwards.
  await sql.query(
    `update talvo_mindra.relations set to_property_id = null
     where id = $1 or (from_database_id = $2 and from_property_id = $3)`,
    [relation.id, relation.to_database_id, relation.to_property_id],
  );
  return findProperty(sql, relation.to_database_id, relation.to_property_id);
}

/**
 * Unlike `releaseReverse`, this deletes the other side's property along with its record. True
 * means that the related database has lost a property.
 */
async function removeReverse(sql: Sql, relation: Relation): Promise<boolean> {
  const reverse = await disconnect(sql, relation);
  if (!reverse) return false;
  const place = [reverse.database_id, reverse.property_id];
  await sql.query('delete from talvo_mindra.relations where from_database_id = $1 and from_property_id = $2', place);
  await sql.query('delete from talvo_mindra.database_schemas where database_id = $1 and property_id = $2', place);
  return true;
}

/**
 * `from_page_id` is a row of the database that has the property, `to_page_id` a row of the
 * database it relates to.
 */
export interface RelationPair {
  from_page_id: string;
  to_page_id: string;
}

/** The links that this transaction gives to a row complete it, so they run no automation as edits of it would. */
export async function nameNewRow(sql: Sql, rowId: string): Promise<void> {
  // The last argument of `set_config` limits the setting to the current transaction. For a row
  // that someone else created the query selects nothing, so nothing is set.
  await sql.query(
    `select set_config('talvo_mindra.new_row', id, true) from talvo_mindra.blocks
     where id = $1 and created_by = auth.uid()`,
    [rowId],
  );
}

/** Links or unlinks rows; all pairs or none. */
export async function changeRelationLinks(
  sql: Sql,
  propertyId: string,
  action: 'add' | 'remove',
  pairs: RelationPair[],
): Promise<void> {
  // Left joins keep every pair in the result, even if a page or the relation is missing, so that
  // the checks below can see it. `coalesce` turns a comparison with a missing page into false
  // instead of null.
  const resolved = await sql.query<{
    relation_id: string | null;
    valid: boolean;
    in_trash: boolean | null;
    from_page_id: string;
    to_page_id: string;
  }>(
    `select relation.id as relation_id, pair.from_page_id, pair.to_page_id, target.in_trash,
       coalesce(source.type = 'database_row' and target.type = 'database_row' and source.id <> target.id
         and target.database_id = relation.to_database_id, false) as valid
     from rows from (jsonb_to_recordset($2::jsonb) as (from_page_id text, to_page_id text)) with ordinality
       as pair (from_page_id, to_page_id, place)
     left join talvo_mindra.blocks source on source.id = pair.from_page_id
     left join talvo_mindra.blocks target on target.id = pair.to_page_id
     left join talvo_mindra.relations relation
       on relation.from_database_id = source.database_id and relation.from_property_id = $1
     order by pair.place`,
    [propertyId, storedJson(pairs)],
  );
  // The relation is looked up by the database of each pair's source row, so one call can cover
  // rows of several databases that have the same property id. One row without the relation stops
  // the whole call.
  if (resolved.some((pair) => pair.relation_id === null)) {
    throw new ApiFailure(404, 'This relation does not exist for every chosen row.', 'relation_not_found');
  }
  const links = storedJson(resolved);
  // Removing skips the checks below, so a link to a page in the trash can still be taken away. A
  // pair that is not linked matches nothing.
  if (action === 'remove') {
    await sql.query(
      `delete from talvo_mindra.relation_links link
       using jsonb_to_recordset($1::jsonb) as pair (relation_id text, from_page_id text, to_page_id text)
       where link.relation_id = pair.relation_id and link.from_page_id = pair.from_page_id
         and link.to_page_id = pair.to_page_id`,
      [links],
    );
    return;
  }
  // One invalid pair among many rejects them all before anything is inserted.
  if (!resolved.every((pair) => pair.valid)) {
    throw new ApiFailure(400, 'Only rows of the related database can be linked, and no row to itself.', 'invalid_link');
  }
  // Nothing would show. Among others, such as the links of a copied property, one that was just deleted does no harm.
  if (resolved.every((pair) => pair.in_trash)) {
    throw new ApiFailure(409, 'Unable to link this page. It is in the trash.', 'in_trash');
  }
  // Pairs that are linked already, or given twice, are passed over without an error.
  await sql.query(
    `insert into talvo_mindra.relation_links (relation_id, from_page_id, to_page_id)
     select relation_id, from_page_id, to_page_id
       from jsonb_to_recordset($1::jsonb) as pair (relation_id text, from_page_id text, to_page_id text)
     on conflict (relation_id, from_page_id, to_page_id) do nothing`,
    [links],
  );
}

/** Links new rows to what a row of their database is linked to. Its sub-items stay its own. */
export async function copyRelationLinks(sql: Sql, sourceId: string, rowIds: readonly string[]): Promise<void> {
  // Copies get only links of relations that start in their own database. `is distinct from`
  // matters because most comparisons with null give null: a property without a role, or a page
  // without the template mark, would otherwise be dropped. Targets that are templates or in the
  // trash are left out, and the order by creation time is kept for the insert.
  await sql.query(
    `insert into talvo_mindra.relation_links (relation_id, from_page_id, to_page_id)
     select link.relation_id, copy.id, link.to_page_id
     from talvo_mindra.relation_links link
     join talvo_mindra.relations relation on relation.id = link.relation_id
     join talvo_mindra.database_schemas property
       on property.database_id = relation.from_database_id and property.property_id = relation.from_property_id
     join talvo_mindra.blocks target on target.id = link.to_page_id
     join talvo_mindra.blocks copy on copy.id = any($2::text[]) and copy.database_id = relation.from_database_id
     where link.from_page_id = $1 and property.property_config ->> 'sub_item_role' is distinct from 'children'
       and not target.in_trash and target.properties #>> '{metadata,is_template}' is distinct from 'true'
     order by link.created_time
     on conflict (relation_id, from_page_id, to_page_id) do nothing`,
    [sourceId, rowIds],
  );
}

/**
 * Gives pairs of texts whatever the input was. Anything but an array counts as no pairs and so
 * ends in the 400 below; ids are not looked up until `changeRelationLinks`.
 */
export function readPairs(value: unknown): RelationPair[] {
  const pairs = (Array.isArray(value) ? value : []).map((entry) => {
    const { from_page_id, to_page_id } = asRecord(entry);
    return { from_page_id: String(from_page_id ?? ''), to_page_id: String(to_page_id ?? '') };
  });
  // One pair and 1000 pairs pass, none and 1001 do not. The whole request is refused, not cut down
  // to the limit.
  if (pairs.length < 1 || pairs.length > 1000) {
    throw new ApiFailure(400, 'Select between 1 and 1000 relation pairs per operation.', 'invalid_pairs');
  }
  return pairs;
}
