/*
 * Edits the database's sharing settings straight from the display store. Each control names just
 * the key it changes, and `update` has completeAccessChange work out the full change before it
 * goes to updateDatabaseAccess. What can be chosen depends on the schema: without a People
 * property, the restricted level and both people controls are disabled.
 */
import { useStore } from 'zustand';
import type { NativeOption } from '../../../kit';
import type { DatabaseAccessConfig, DatabaseAccessLevel } from '../../../shared/databaseTypes';
import { completeAccessChange, getPeopleProperties } from '../../engine/rows/access';
import { propertyOptions } from '../../filters';
import { useDatabaseSession } from '../../session/session';
import { CheckField, SelectField } from '../forms/fields';
import { MenuSection } from './MenuSection';
import styles from './menu.module.css';

/**
 * The fixed part of the choices; whether a level is disabled is added at render time, since it
 * depends on the schema.
 */
const LEVELS: NativeOption<DatabaseAccessLevel>[] = [
  { value: 'private', label: 'Private' },
  { value: 'workspace', label: 'Workspace' },
  { value: 'public', label: 'Anyone with link' },
  { value: 'restricted', label: 'Restricted by People property' },
];

export function AccessSection() {
  const { display, schema, actions } = useDatabaseSession();
  const access = useStore(display, (state) => state.access);
  const properties = useStore(schema, (state) => state.properties);
  // The select works with strings, so a person_property_id of null is shown as '' and the empty
  // choice is turned back into null.
  const people = propertyOptions(getPeopleProperties(properties));
  // The restricted level is disabled rather than removed, so a database already set to it still
  // has a matching option to show.
  const levels = LEVELS.map((level) => ({ ...level, disabled: level.value === 'restricted' && people.length === 0 }));
  // The current access and the properties go along with the change because the keys depend on one
  // another; a control should not call updateDatabaseAccess with its bare key.
  const update = (change: Partial<DatabaseAccessConfig>) =>
    actions.updateDatabaseAccess(completeAccessChange(change, access, properties));
  return (
    <MenuSection title="Sharing and access">
      <div className={styles.fields}>
        <SelectField
          label="Database access"
          options={levels}
          value={access.access_level}
          onValueChange={(access_level) => update({ access_level })}
        />
        <div>
          <CheckField
            label="Allow duplicate"
            checked={access.can_duplicate}
            onChange={(can_duplicate) => update({ can_duplicate })}
          />
          <CheckField
            label="Allow export"
            checked={access.can_export}
            onChange={(can_export) => update({ can_export })}
          />
          <CheckField
            label="People property access"
            checked={access.person_property_access_enabled}
            disabled={people.length === 0}
            onChange={(isEnabled) => update({ person_property_access_enabled: isEnabled })}
          />
        </div>
        <SelectField
          label="Access people property"
          options={[{ value: '', label: 'No People property' }, ...people]}
          value={access.person_property_id ?? ''}
          disabled={people.length === 0}
          onValueChange={(id) => update({ person_property_id: id || null })}
        />
      </div>
    </MenuSection>
  );
}
