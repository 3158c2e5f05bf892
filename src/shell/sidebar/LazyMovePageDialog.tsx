/*
 * Keeps the move dialog out of the page until a page id is first given, with its code imported
 * separately and named for preloading.
 */
import { type ComponentProps, useState } from 'react';
import { usePreload } from '../../core/app/AppPart';
import { lazyComponent } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';

const MovePageDialog = lazyComponent(async () => ({ default: (await import('./MovePageDialog')).MovePageDialog }));
/**
 * Made once, outside the component, so that each draw passes the same array.
 */
const PRELOADED = [MovePageDialog];

/** It stays once it was opened, so that a closed dialog can fade out. */
export function LazyMovePageDialog(props: ComponentProps<typeof MovePageDialog>) {
  const [hasOpened, setHasOpened] = useState(false);
  usePreload(PRELOADED);
  // Setting state while drawing makes React draw again at once; the `hasOpened` test keeps that
  // from repeating forever.
  if (props.pageId && !hasOpened) setHasOpened(true);
  // Unmounts the dialog as well. The parent has to clear `pageId` in `onClose`, or the next draw
  // would open it again.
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
