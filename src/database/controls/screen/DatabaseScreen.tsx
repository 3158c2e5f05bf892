import { memo, useRef } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { takesEntries } from '../../../kit/hand/keyOwner';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { useLayoutComponent } from '../../views/useLayoutComponent';
import { PropertyDeletion } from '../properties/PropertyDeletion';
import { PropertyDialog } from '../propertyDialog/PropertyDialog';
import { MultiSelectToolbar, SelectionStatus } from '../rows/MultiSelectToolbar';
import { MultiSelectContextMenu, RowContextMenu } from '../rows/RowMenus';
import { RowTemplateGallery } from '../rows/RowTemplateGallery';
import { CellComments } from './CellComments';
import { DatabaseBody } from './DatabaseBody';
import { DatabaseHeader } from './DatabaseHeader';
import { DatabaseToolbar } from './DatabaseToolbar';
import loading from './LoadingDatabase.module.css';
import { MergeProgress } from './MergeProgress';
import { LoadingRows, PagingBars } from './PagingBars';
import { StatusMessages } from './StatusMessages';
import styles from './screen.module.css';
import { useDatabaseShortcuts } from './useDatabaseShortcuts';
import { useSelectionEnd } from './useSelectionEnd';

/** The rows and what is said about them, in the layout of the current view. */
function ShownView() {
  const view = useStore(useDatabaseSession().views, currentViewOf);
  const View = useLayoutComponent(view?.view_type);
  return (
    <>
      <DatabaseBody View={View} />
      <PagingBars />
      <StatusMessages hasLayout={View !== undefined} />
    </>
  );
}

/** Takes all from its session, so that it stands still while the title of the page around it is typed. */
export const DatabaseScreen = memo(function DatabaseScreen() {
  const screen = useRef<HTMLElement>(null);
  useDatabaseShortcuts(screen);
  useSelectionEnd();
  return (
    <section
      ref={screen}
      className={cx(styles.database, loading.room)}
      aria-label="Database"
      // A press between its parts keeps the keys here, and away from the page around it.
      tabIndex={-1}
      {...takesEntries}
    >
      <DatabaseHeader />
      <DatabaseToolbar />
      <LoadingRows />
      <MergeProgress />
      <ShownView />
      <SelectionStatus />
      <MultiSelectToolbar />
      <MultiSelectContextMenu />
      <RowContextMenu />
      <CellComments />
      <PropertyDialog />
      <PropertyDeletion />
      <RowTemplateGallery />
    </section>
  );
});
