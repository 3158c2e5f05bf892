import { Suspense } from 'react';
import { lazyComponent } from '../../../kit/lazyComponent';
import type { DatabaseProps } from '../../session/stores/hostStore';
import { LoadingDatabase } from './LoadingDatabase';

const Database = lazyComponent(async () => ({ default: (await import('./NotionDatabase')).NotionDatabase }));

/** A database with its views, loaded when the first one is shown. */
export function NotionDatabase(props: DatabaseProps) {
  return (
    <Suspense fallback={<LoadingDatabase />}>
      <Database {...props} />
    </Suspense>
  );
}
