import { AppPart, createPart } from '../../../core/app/AppPart';
import type { DatabaseProps } from '../../session/stores/hostStore';
import { LoadingDatabase } from './LoadingDatabase';

const database = createPart(async () => (await import('./NotionDatabase')).NotionDatabase);

/** A database with its views, loaded when the first one is shown. */
export function NotionDatabase(props: DatabaseProps) {
  return <AppPart part={database} props={props} waiting={<LoadingDatabase />} />;
}
