import type { AdminUserEntry } from '../../shared/adminReports';

/** Prepares a list for searching by address, name or username, so that a key press only compares. */
export function createUserSearch(users: readonly AdminUserEntry[]): (search: string) => AdminUserEntry[] {
  // A search field holds no line break, so no match can span two fields.
  const texts = users.map(({ email, full_name, username }) =>
    [email, full_name, username].filter(Boolean).join('\n').toLowerCase(),
  );
  return (search) => {
    const sought = search.toLowerCase();
    return users.filter((_, index) => texts[index] !== '' && texts[index]?.includes(sought));
  };
}
