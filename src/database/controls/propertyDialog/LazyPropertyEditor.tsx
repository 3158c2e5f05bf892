import { Suspense } from 'react';
import { lazyComponent } from '../../../kit/lazyComponent';
import type { PropertyEditorProps } from './PropertyEditor';

const PropertyEditor = lazyComponent(() => import('./PropertyEditor'));

/** The property dialog, loaded when it is first opened. */
export function LazyPropertyEditor(props: PropertyEditorProps) {
  return (
    <Suspense>
      <PropertyEditor {...props} />
    </Suspense>
  );
}
