import { lazy, Suspense } from 'react';
import type { DatabaseProps } from '../../session/stores/hostStore';
import { LoadingDatabase } from './LoadingDatabase';

const Database = lazy(async () => ({ default: (await import('./NotionDatabase')).NotionDatabase }));

/** A database with its views, loaded when the first one is shown. */
export function NotionDatabase(props: DatabaseProps) {
  return (
    <Suspense fallback={<LoadingDatabase />}>
      <Database {...props} />
    </Suspense>
  );
}
