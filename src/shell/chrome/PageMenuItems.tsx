/*
 * Fills the page menu with two groups: one for the text and its editing, one for the page as a
 * whole. Undo, redo, the background and the table of contents go through the commands of the open
 * editor, which may be absent. Switches such as small text, width and lock are written to the
 * page's properties instead. Whatever needs a dialog is passed up through callbacks, because
 * `PageMenu` holds the dialogs.
 */
import {
  Copy,
  CornerUpRight,
  Download,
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
import { toggleProperties, useShowsProperties } from '../../data/pages/shownProperties';
import {
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuShortcut,
} from '../../kit/DropdownMenu';
import {
  DropdownMenuCheckboxItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../../kit/DropdownMenuChoices';
import { isMac } from '../../kit/hand/keys';
import { lazyComponent } from '../../kit/lazyComponent';
import { StateLine } from '../../kit/States';
import type { PageRecord } from '../../shared/records';
import { moveRefusal, notify } from '../pages';
import { useEditorCommands } from '../pages/PageContext';
import { trashPage } from '../trash/trashPage';
import { getExportFormatsForType } from './exportFormats';
import styles from './PageMenu.module.css';
import { changePageProperties, copyPageLink, openDuplicate } from './pageMenuActions';

const PageBackground = lazyComponent(() => import('./PageBackground'));
/**
 * Only the labels shown beside the items; nothing here listens for the keys.
 */
const SHORTCUTS = isMac() ? { undo: '⌘Z', redo: '⇧⌘Z' } : { undo: 'Ctrl+Z', redo: 'Ctrl+Shift+Z' };

function EditingItems({ page }: { page: PageRecord }) {
  // Any of these can be undefined when no editor offers them. Undo and redo are then disabled,
  // because a missing `hasStep` counts as having no step, and so is the table of contents.
  const { undo, redo, hasStep, insertTableOfContents } = useEditorCommands();
  // The lock disables the background and the table of contents here. Small text and full width
  // stay available on a locked page.
  const isLocked = isPageLocked(page);
  const isSmall = isSmallTextPage(page);
  /** Only a pointer that passes leaves the focus in the menu. */
  const [entersBackground, setEntersBackground] = useState(false);
  // The page and the user's general setting decide the width together, and the setting is simply
  // undefined without a provider. The switch below writes to the page alone: a page shown at full
  // width gets `comfortable`, any other gets `full`.
  const isFull = getPageWidthMode(page, use(SettingsContext)?.settings.editorPageWidth) === 'full';
  // Each switch writes the opposite of what this render shows. The background submenu holds a
  // panel and not menu items, so it is announced as a dialog and loses the menu's orientation.
  // Opened by hovering, it leaves the focus where it is; opened by click or key, it hands the
  // focus to the panel. The table of contents shows its notice when the command exists but returns
  // a falsy value.
  return (
    <>
      <DropdownMenuLabel className={styles.label}>Text & Editing</DropdownMenuLabel>
      <DropdownMenuItem disabled={!hasStep?.('undo')} onClick={undo}>
        <Undo2 aria-hidden /> Undo <DropdownMenuShortcut>{SHORTCUTS.undo}</DropdownMenuShortcut>
      </DropdownMenuItem>
      <DropdownMenuItem disabled={!hasStep?.('redo')} onClick={redo}>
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
      <DropdownMenuSub onOpenChange={(_isOpen, { reason }) => setEntersBackground(reason !== 'trigger-hover')}>
        <DropdownMenuSubTrigger aria-haspopup="dialog" disabled={isLocked}>
          <PaintBucket aria-hidden /> Page background
        </DropdownMenuSubTrigger>
        <DropdownMenuSubContent role="dialog" aria-orientation={undefined} aria-label="Page background">
          <Suspense fallback={<StateLine state="loading">Loading...</StateLine>}>
            <PageBackground takesFocus={entersBackground} />
          </Suspense>
        </DropdownMenuSubContent>
      </DropdownMenuSub>
      <DropdownMenuItem
        // A database shows no text of its own.
        disabled={!insertTableOfContents || isLocked || page.type === 'database'}
        onClick={() =>
          insertTableOfContents?.() || notify('Open the page editor before inserting a table of contents.')
        }
      >
        <ListTree aria-hidden /> Table of contents
      </DropdownMenuItem>
    </>
  );
}

/**
 * What the items need from their owner. The callbacks for moving, versions and export options only
 * open a dialog that lives outside the menu's content.
 */
interface PageMenuItemsProps {
  page: PageRecord;
  onMove: () => void;
  onShowVersions: () => void;
  /**
   * Exports at once in the given format, without options. Nothing is returned, so the owner has to
   * deal with failures itself.
   */
  onExport: (formatId: string) => void;
  onExportWithOptions: () => void;
}

/**
 * The items that act on the page as a whole, apart from the editor's commands, so they work the
 * same without an open editor.
 */
function PageItems({ page, onMove, onShowVersions, onExport, onExportWithOptions }: PageMenuItemsProps) {
  const showsProperties = useShowsProperties(page);
  // Used only for the lock item, whose icon, label and new value all turn on it. Whether the page
  // may move is asked of `moveRefusal`, and its answer goes to the item as `refusal`.
  const isLocked = isPageLocked(page);
  // The formats listed under Export depend on the page's type, so CSV appears for a database but
  // not for an ordinary page. These entries export directly, while the one above them opens the
  // dialog.
  return (
    <>
      <DropdownMenuLabel className={styles.label}>Page</DropdownMenuLabel>
      <DropdownMenuItem data-page-properties-toggle onClick={() => toggleProperties(page)}>
        <SlidersHorizontal aria-hidden /> {showsProperties ? 'Hide properties' : 'Show properties'}
      </DropdownMenuItem>
      <DropdownMenuItem onClick={() => openDuplicate(page.id)}>
        <Copy aria-hidden /> Duplicate
      </DropdownMenuItem>
      <DropdownMenuItem refusal={moveRefusal(page)} onClick={onMove}>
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
            <DropdownMenuItem key={id} onClick={() => onExport(id)}>
              {label}
            </DropdownMenuItem>
          ))}
        </DropdownMenuSubContent>
      </DropdownMenuSub>
      <DropdownMenuItem onClick={onShowVersions}>
        <History aria-hidden /> Version history
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem destructive onClick={() => trashPage(page)}>
        <Trash2 aria-hidden /> Move to Trash
      </DropdownMenuItem>
    </>
  );
}

/** The items of the page menu. */
export function PageMenuItems(props: PageMenuItemsProps) {
  // Both groups get the same page, so a changed property shows in each of them at the next render.
  return (
    <>
      <EditingItems page={props.page} />
      <DropdownMenuSeparator />
      <PageItems {...props} />
    </>
  );
}
