import roles from './001-roles.sql?raw';
import changeNotices from './002-change-notices.sql?raw';
import signIn from './003-sign-in.sql?raw';
import storage from './004-storage.sql?raw';
import accounts from './010-accounts.sql?raw';
import buckets from './011-buckets.sql?raw';
import { workspaceSteps } from './workspace';

export interface SchemaStep {
  name: string;
  sql: string;
}

/** Every SQL file of this folder, in the order in which they build on each other. */
export const schemaSteps: SchemaStep[] = [
  { name: '001-roles', sql: roles },
  { name: '002-change-notices', sql: changeNotices },
  { name: '003-sign-in', sql: signIn },
  { name: '004-storage', sql: storage },
  { name: '010-accounts', sql: accounts },
  { name: '011-buckets', sql: buckets },
  ...workspaceSteps,
];
