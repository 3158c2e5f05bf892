import type { Caller, Database } from './database/database';

export const OPERATORS_ONLY = 'Admin access is required.';

/** Read from the database on every call, so that a role that was taken away ends at once. */
export async function isOperator(database: Database, caller: Caller): Promise<boolean> {
  const [row] = await database.asUser(caller, (sql) =>
    sql.query<{ allowed: boolean }>('select talvo_mindra.is_operator() as allowed'),
  );
  return row?.allowed === true;
}
