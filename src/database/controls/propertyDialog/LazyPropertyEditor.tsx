import { lazyComponent } from '../../../kit/lazyComponent';
import { OverlayPart } from '../../../kit/OverlayPart';
import type { PropertyEditorProps } from './PropertyEditor';

export const PropertyEditor = lazyComponent(() => import('./PropertyEditor'));

/** The property dialog, loaded when it is first opened. */
export function LazyPropertyEditor(props: PropertyEditorProps) {
  return (
    <OverlayPart onCancel={props.onClose}>
      <PropertyEditor {...props} />
    </OverlayPart>
  );
}
