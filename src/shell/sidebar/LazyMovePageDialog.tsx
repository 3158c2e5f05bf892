import { type ComponentProps, useState } from 'react';
import { lazyComponent } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';

const MovePageDialog = lazyComponent(async () => ({ default: (await import('./MovePageDialog')).MovePageDialog }));

/** Its code loads with the first page that is moved. It stays then, so that a closed dialog can fade out. */
export function LazyMovePageDialog(props: ComponentProps<typeof MovePageDialog>) {
  const [hasOpened, setHasOpened] = useState(false);
  if (props.pageId && !hasOpened) setHasOpened(true);
  const cancel = () => {
    props.onClose();
    setHasOpened(false);
  };
  return (
    hasOpened && (
      <OverlayPart onCancel={cancel}>
        <MovePageDialog {...props} />
      </OverlayPart>
    )
  );
}
