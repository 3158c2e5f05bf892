import { createElement, lazy, Suspense } from 'react';
import type { DatabaseProps } from './session/hostStore';

export { PropertyTypeIcon } from './properties/PropertyTypeIcon';
export type { DatabaseProps, RowOpenOptions } from './session/hostStore';

const Database = lazy(async () => ({ default: (await import('./screen/NotionDatabase')).NotionDatabase }));

/** A database with its views, loaded when the first one is shown. */
export function NotionDatabase(props: DatabaseProps) {
  return createElement(Suspense, { fallback: null }, createElement(Database, props));
}
