import { lazy, Suspense } from 'react';
import type { PropertyEditorProps } from './PropertyEditor';

const PropertyEditor = lazy(() => import('./PropertyEditor'));

/** The property dialog, loaded when it is first opened. */
export function LazyPropertyEditor(props: PropertyEditorProps) {
  return (
    <Suspense>
      <PropertyEditor {...props} />
    </Suspense>
  );
}
