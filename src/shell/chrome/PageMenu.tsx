import {
  Copy,
  CornerUpRight,
  Download,
  Ellipsis,
  History,
  Link2,
  ListTree,
  Lock,
  LockOpen,
  PaintBucket,
  Redo2,
  SlidersHorizontal,
  Trash2,
  Undo2,
} from 'lucide-react';
import { Suspense, use, useState } from 'react';
import { SettingsContext } from '../../core/settings/SettingsProvider';
import { getPageWidthMode, isPageLocked, isSmallTextPage } from '../../data/pages/pageFlags';
import { Button } from '../../kit/Button';
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuShortcut,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '../../kit/DropdownMenu';
import { lazyComponent, loadWhenOnline } from '../../kit/lazyComponent';
import { StateLine } from '../../kit/States';
import type { PageRecord } from '../../shared/records';
import { togglePropertiesPanel, useFrame } from '../frame/frameStore';
import { collectDescendantIds, movePageToTrash, notify, pageStore } from '../pages';
import { useEditorCommands } from '../pages/PageContext';
import { LazyMovePageDialog } from '../sidebar/LazyMovePageDialog';
import { getExportFormatsForType, type PageExportOptions } from './exportFormats';
import styles from './PageMenu.module.css';
import { changePageProperties, copyPageLink, openDuplicate } from './pageMenuActions';

const PageBackground = lazyComponent(() => import('./PageBackground'));
const PageExportDialog = lazyComponent(async () => ({
  default: (await import('./PageExportDialog')).PageExportDialog,
}));
const VersionHistoryDialog = lazyComponent(async () => ({
  default: (await import('./VersionHistoryDialog')).VersionHistoryDialog,
}));

async function exportPage(page: PageRecord, formatId: string, options?: PageExportOptions): Promise<void> {
  const { handleExport } = await loadWhenOnline(() => import('./exportPage'));
  await handleExport(page, formatId, options);
}

const isMac = /mac|iphone|ipad/i.test(navigator.userAgent);
const SHORTCUTS = isMac ? { undo: '⌘Z', redo: '⇧⌘Z' } : { undo: 'Ctrl+Z', redo: 'Ctrl+Shift+Z' };

function EditingItems({ page }: { page: PageRecord }) {
  const { undo, redo, insertTableOfContents } = useEditorCommands();
  const isLocked = isPageLocked(page);
  const isSmall = isSmallTextPage(page);
  const isFull = getPageWidthMode(page, use(SettingsContext)?.settings.editorPageWidth) === 'full';
  return (
    <>
      <DropdownMenuLabel className={styles.label}>Text & Editing</DropdownMenuLabel>
      <DropdownMenuItem disabled={!undo} onClick={undo}>
        <Undo2 aria-hidden /> Undo <DropdownMenuShortcut>{SHORTCUTS.undo}</DropdownMenuShortcut>
      </DropdownMenuItem>
      <DropdownMenuItem disabled={!redo} onClick={redo}>
        <Redo2 aria-hidden /> Redo <DropdownMenuShortcut>{SHORTCUTS.redo}</DropdownMenuShortcut>
      </DropdownMenuItem>
      <DropdownMenuCheckboxItem
        checked={isSmall}
        onCheckedChange={() => changePageProperties(page, { small_text: !isSmall })}
      >
        Small text
      </DropdownMenuCheckboxItem>
      <DropdownMenuCheckboxItem
        checked={isFull}
        onCheckedChange={() => changePageProperties(page, { editor_page_width: isFull ? 'comfortable' : 'full' })}
      >
        Full width
      </DropdownMenuCheckboxItem>
      <DropdownMenuSub>
        <DropdownMenuSubTrigger aria-haspopup="dialog" disabled={isLocked}>
          <PaintBucket aria-hidden /> Page background
        </DropdownMenuSubTrigger>
        <DropdownMenuSubContent role="dialog" aria-orientation={undefined} aria-label="Page background">
          <Suspense fallback={<StateLine state="loading">Loading...</StateLine>}>
            <PageBackground />
          </Suspense>
        </DropdownMenuSubContent>
      </DropdownMenuSub>
      <DropdownMenuItem
        disabled={!insertTableOfContents || isLocked}
        onClick={() =>
          insertTableOfContents?.() || notify('Open the page editor before inserting a table of contents.')
        }
      >
        <ListTree aria-hidden /> Table of contents
      </DropdownMenuItem>
    </>
  );
}

interface PageItemsProps {
  page: PageRecord;
  onMove: () => void;
  onShowVersions: () => void;
  onExportWithOptions: () => void;
}

function PageItems({ page, onMove, onShowVersions, onExportWithOptions }: PageItemsProps) {
  const showsProperties = useFrame((state) => state.showPropertiesPanel);
  // `handleExport` has shown the failure already.
  const exportAs = (formatId: string) => exportPage(page, formatId).catch(() => {});
  const isLocked = isPageLocked(page);
  return (
    <>
      <DropdownMenuLabel className={styles.label}>Page</DropdownMenuLabel>
      <DropdownMenuItem data-page-properties-toggle onClick={() => togglePropertiesPanel(!showsProperties)}>
        <SlidersHorizontal aria-hidden /> {showsProperties ? 'Hide properties' : 'Show properties'}
      </DropdownMenuItem>
      <DropdownMenuItem onClick={() => openDuplicate(page.id)}>
        <Copy aria-hidden /> Duplicate
      </DropdownMenuItem>
      <DropdownMenuItem disabled={page.type === 'database_row'} onClick={onMove}>
        <CornerUpRight aria-hidden /> Move to
      </DropdownMenuItem>
      <DropdownMenuItem onClick={() => changePageProperties(page, { is_locked: !isLocked })}>
        {isLocked ? <LockOpen aria-hidden /> : <Lock aria-hidden />} {isLocked ? 'Unlock page' : 'Lock page'}
      </DropdownMenuItem>
      <DropdownMenuItem onClick={() => copyPageLink(page.id)}>
        <Link2 aria-hidden /> Copy link
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuSub>
        <DropdownMenuSubTrigger>
          <Download aria-hidden /> Export
        </DropdownMenuSubTrigger>
        <DropdownMenuSubContent>
          <DropdownMenuItem onClick={onExportWithOptions}>Export with options...</DropdownMenuItem>
          <DropdownMenuSeparator />
          {getExportFormatsForType(page.type).map(({ id, label }) => (
            <DropdownMenuItem key={id} onClick={() => exportAs(id)}>
              {label}
            </DropdownMenuItem>
          ))}
        </DropdownMenuSubContent>
      </DropdownMenuSub>
      <DropdownMenuItem onClick={onShowVersions}>
        <History aria-hidden /> Version history
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem destructive onClick={() => movePageToTrash(page.id)}>
        <Trash2 aria-hidden /> Move to Trash
      </DropdownMenuItem>
    </>
  );
}

/** Everything that can be done with the open page. */
export function PageMenu({ page }: { page: PageRecord }) {
  const [opened, setOpened] = useState<'move' | 'versions' | 'export' | null>(null);
  // A dialog stays while it fades out.
  const [hasOpened, setHasOpened] = useState(false);
  if (opened && !hasOpened) setHasOpened(true);
  const [subpageCount, setSubpageCount] = useState(0);
  const openExport = () => {
    setSubpageCount(collectDescendantIds(pageStore.getState().pages, page.id).size);
    setOpened('export');
  };
  const close = () => setOpened(null);
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger
          render={<Button variant="ghost" size="icon" />}
          className={styles.trigger}
          data-page-properties-toggle
          aria-label="More options"
          title="More options"
        >
          <Ellipsis aria-hidden />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className={styles.menu}>
          <EditingItems page={page} />
          <DropdownMenuSeparator />
          <PageItems
            page={page}
            onMove={() => setOpened('move')}
            onShowVersions={() => setOpened('versions')}
            onExportWithOptions={openExport}
          />
        </DropdownMenuContent>
      </DropdownMenu>
      <LazyMovePageDialog pageId={opened === 'move' ? page.id : null} opener="pageMenu" onClose={close} />
      {hasOpened && (
        <Suspense>
          <PageExportDialog
            isOpen={opened === 'export'}
            onClose={close}
            page={page}
            subpageCount={subpageCount}
            onConfirmExport={(formatId, options) => exportPage(page, formatId, options)}
          />
          <VersionHistoryDialog page={page} isOpen={opened === 'versions'} onClose={close} />
        </Suspense>
      )}
    </>
  );
}
