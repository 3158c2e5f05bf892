import { asRecord } from '../../shared/json';
import type { HostState } from './stores/hostStore';

/** The id of the database that a block shows: its own, or the one it refers to. */
export function databaseIdOf({ id, properties }: HostState['data']): string {
  const { _databaseReferenced } = asRecord(properties);
  return typeof _databaseReferenced === 'string' && _databaseReferenced !== '' ? _databaseReferenced : id;
}
