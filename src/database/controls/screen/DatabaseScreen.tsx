import { useRef } from 'react';
import { PropertyDeletion } from '../properties/PropertyDeletion';
import { PropertyDialog } from '../propertyDialog/PropertyDialog';
import { MultiSelectToolbar } from '../rows/MultiSelectToolbar';
import { MultiSelectContextMenu, RowContextMenu } from '../rows/RowMenus';
import { RowTemplateGallery } from '../rows/RowTemplateGallery';
import { CellComments } from './CellComments';
import { DatabaseBody } from './DatabaseBody';
import { DatabaseHeader } from './DatabaseHeader';
import { DatabaseToolbar } from './DatabaseToolbar';
import { MergeProgress } from './MergeProgress';
import { LoadingRows, PagingBars } from './PagingBars';
import { StatusMessages } from './StatusMessages';
import styles from './screen.module.css';
import { useDatabaseShortcuts } from './useDatabaseShortcuts';
import { useSelectionEnd } from './useSelectionEnd';

export function DatabaseScreen() {
  const screen = useRef<HTMLElement>(null);
  useDatabaseShortcuts(screen);
  useSelectionEnd();
  return (
    <section ref={screen} className={styles.database} aria-label="Database">
      <DatabaseHeader />
      <DatabaseToolbar />
      <LoadingRows />
      <MergeProgress />
      <DatabaseBody />
      <PagingBars />
      <StatusMessages />
      <MultiSelectToolbar />
      <MultiSelectContextMenu />
      <RowContextMenu />
      <CellComments />
      <PropertyDialog />
      <PropertyDeletion />
      <RowTemplateGallery />
    </section>
  );
}
