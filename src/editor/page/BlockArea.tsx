import { type PointerEvent, useCallback, useRef, useSyncExternalStore } from 'react';
import { cx } from '../../kit/cx';
import { BlockList } from './BlockList';
import { useEditor } from './EditorContext';
import { PageMenus } from './PageMenus';
import { SelectionToolbar } from './SelectionToolbar';
import { useBlockSelection } from './useBlockSelection';

/** The page's blocks with everything that belongs to them: menus, selection, the room below. */
export function BlockArea() {
  const { store } = useEditor().editor;
  const list = useRef<HTMLDivElement>(null);
  const { handlers, menuPosition, closeMenu } = useBlockSelection(list);

  const subscribe = useCallback((listener: () => void) => store.subscribe('selection', listener), [store]);
  const mode = useSyncExternalStore(subscribe, () => {
    const { isDragging, isSelecting } = store.get().selection;
    return cx(isDragging && 'block-selection-active', isSelecting && 'is-selecting-blocks');
  });

  const showControls = (event: PointerEvent) => {
    if (event.pointerType === 'touch' || event.buttons !== 0) return;
    const block = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-block-id]') : null;
    store.setControls(block?.dataset.blockId ?? null);
  };

  return (
    <div className="page-content-wrapper" {...handlers}>
      <PageMenus />
      <div className={cx('page-content', mode)}>
        <SelectionToolbar menuPosition={menuPosition} onCloseMenu={closeMenu} />
        <div
          ref={list}
          className="block-editor-container"
          onPointerOver={showControls}
          onPointerLeave={() => store.setControls(null)}
        >
          <BlockList />
        </div>
      </div>
    </div>
  );
}
