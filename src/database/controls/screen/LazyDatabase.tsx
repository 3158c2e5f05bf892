import { AppPart, createPart } from '../../../core/app/AppPart';
import type { DatabaseProps } from '../../session/stores/hostStore';
import { LAYOUT_COMPONENTS } from '../../views/registry';
import { LoadingDatabase } from './LoadingDatabase';

const database = createPart(async () => (await import('./NotionDatabase')).NotionDatabase);

/** For a new database, which shows a table once it is stored. A part that fails says so where it is used. */
export const preloadDatabase = (): void => void Promise.allSettled([database.load(), LAYOUT_COMPONENTS.table()]);

/** A database with its views, loaded when the first one is shown. */
export function NotionDatabase(props: DatabaseProps) {
  return <AppPart part={database} props={props} waiting={<LoadingDatabase />} />;
}
