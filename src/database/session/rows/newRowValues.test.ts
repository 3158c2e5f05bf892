/*
 * Checks that a new row names its maker only where the maker could not see it otherwise, and that
 * people named already are kept.
 */
import { expect, it } from 'vitest';
import { normalizeDatabaseAccessConfig } from '../../engine/rows/access';
import { nameMaker } from './newRowValues';

const byPeople = { access_level: 'restricted', person_property_access_enabled: true, person_property_id: 'owner' };

// Each case gives the access settings, the values given and the owner expected; `undefined` means
// that no owner was added.
it.each([
  ['only named people see rows', byPeople, {}, [{ id: 'ann' }]],
  ['it names somebody else already', byPeople, { owner: [{ id: 'ben' }] }, [{ id: 'ben' }, { id: 'ann' }]],
  ['it names its maker already', byPeople, { owner: [{ id: 'ann', name: 'Ann' }] }, [{ id: 'ann', name: 'Ann' }]],
  ['everybody sees it', { ...byPeople, access_level: 'public' }, {}, undefined],
  ['people do not matter', { access_level: 'workspace' }, {}, undefined],
])('a new row names its maker so that it stays in sight: %s', (_case, access, given, owner) => {
  expect(nameMaker(given, normalizeDatabaseAccessConfig(access), 'ann').owner).toEqual(owner);
});
