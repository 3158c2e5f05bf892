/*
 * Turns typed names or email addresses into people, with the caller's rights, and remembers the
 * answers for as long as the returned function lives.
 */
import type { FindPeople } from '../../../src/database/engine/transfer/typedLists';
import type { PersonRef } from '../../../src/shared/databaseTypes';
import type { Caller, Database } from '../../database/database';

interface Profile {
  id: string;
  full_name: string | null;
  email: string | null;
}

/** Looks people up for one run. It asks for each name once, as an action may set it on thousands of rows. */
export function peopleFinder(database: Database, caller: Caller): FindPeople {
  // Null records a name that matched nobody or several people. Testing with `has` keeps such names
  // from being asked for again.
  const known = new Map<unknown, PersonRef | null>();
  return async (names) => {
    const wanted = names.filter((name) => !known.has(name));
    if (wanted.length === 0) return known;
    const profiles = await database.asUser(caller, (sql) =>
      sql.query<Profile>(
        `select id, full_name, email from talvo_mindra.profiles
         where lower(full_name) = any($1::text[]) or lower(email) = any($1::text[])`,
        [wanted.map((name) => name.toLowerCase())],
      ),
    );
    for (const name of wanted) known.set(name, onlyPersonNamed(name.toLowerCase(), profiles));
    return known;
  };
}

function onlyPersonNamed(name: string, profiles: readonly Profile[]): PersonRef | null {
  // A name must fit exactly one profile, ignoring case: if two profiles share a full name, the
  // result is null instead of an arbitrary pick.
  const [person, ...others] = profiles.filter(({ full_name, email }) =>
    [full_name, email].some((text) => text?.toLowerCase() === name),
  );
  if (!person || others.length > 0) return null;
  const { id, full_name, email } = person;
  return { id, name: full_name || email || name, ...(email && { email }) };
}
