/*
 * Shows the menu button of the open page and holds the dialogs that its items open. The items are
 * loaded as a separate part, and the dialogs are loaded on first use. A single state names the
 * open dialog, so there is at most one at a time, and the dialogs sit beside the menu rather than
 * in it. Exports from the menu and from the export dialog both go through one function, which
 * loads the export code on demand.
 */
import { Ellipsis } from 'lucide-react';
import { useState } from 'react';
import { createPart, usePreload } from '../../core/app/AppPart';
import { loadsAhead, MenuPart } from '../../core/app/MenuPart';
import { Button } from '../../kit/Button';
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../kit/DropdownMenu';
import { leadsBackFromMenu } from '../../kit/hand/typedAhead';
import { lazyComponent, loadWhenOnline, PART_NOT_LOADED } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { collectDescendantIds, notify, pageStore } from '../pages';
import { LazyMovePageDialog } from '../sidebar/LazyMovePageDialog';
import type { PageExportOptions } from './exportFormats';
import styles from './PageMenu.module.css';

const menuItems = createPart(async () => (await import('./PageMenuItems')).PageMenuItems);
/**
 * Kept outside the component so that `usePreload` receives the same array in every render.
 */
const PRELOADED = [menuItems];

const PageExportDialog = lazyComponent(async () => ({
  default: (await import('./PageExportDialog')).PageExportDialog,
}));
const VersionHistoryDialog = lazyComponent(async () => ({
  default: (await import('./VersionHistoryDialog')).VersionHistoryDialog,
}));

/** Shows a failure as a notice and rethrows it, for a dialog that shows it too. */
async function exportPage(page: PageRecord, formatId: string, options?: PageExportOptions): Promise<void> {
  // The catch covers loading only. The thrown text is the same as the notice, so a dialog that
  // shows the error repeats it word for word.
  const { handleExport } = await loadWhenOnline(() => import('./exportPage')).catch((error: unknown) => {
    logger.error('The export could not be loaded:', error);
    notify(PART_NOT_LOADED);
    throw new Error(PART_NOT_LOADED);
  });
  // A failure of the export itself passes unchanged to the caller.
  await handleExport(page, formatId, options);
}

/** Everything that can be done with the open page. */
export function PageMenu({ page }: { page: PageRecord }) {
  const [opened, setOpened] = useState<'move' | 'versions' | 'export' | null>(null);
  // A dialog stays while it fades out.
  const [hasOpened, setHasOpened] = useState(false);
  // Setting state during the render makes React render again at once, before the children; the
  // check of `hasOpened` keeps this from looping. Moving is left out because its dialog is
  // rendered apart from the overlay.
  if (opened && opened !== 'move' && !hasOpened) setHasOpened(true);
  const [subpageCount, setSubpageCount] = useState(0);
  const openExport = () => {
    // Of a database's rows the page list holds only those that were opened.
    const pages = pageStore.getState().pages.filter(({ type }) => type !== 'database_row');
    // Counted when the dialog opens and not updated while it is open. A database gets 0, for which
    // the dialog shows no count.
    setSubpageCount(page.type === 'database' ? 0 : collectDescendantIds(pages, page.id).size);
    setOpened('export');
  };
  const close = () => setOpened(null);
  // Goes further than `close`: it also takes the overlay with both dialogs out of the tree, so the
  // next opening mounts them anew. After a plain `close` they stay mounted, and with them the last
  // export choice.
  const cancel = () => {
    close();
    setHasOpened(false);
  };
  usePreload(PRELOADED);
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger
          render={<Button variant="ghost" size="icon" />}
          className={styles.trigger}
          data-page-properties-toggle
          aria-label="More options"
          title="More options"
          {...loadsAhead(menuItems)}
        >
          <Ellipsis aria-hidden />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className={styles.menu} finalFocus={leadsBackFromMenu}>
          <MenuPart
            part={menuItems}
            props={{
              page,
              onMove: () => setOpened('move'),
              onShowVersions: () => setOpened('versions'),
              // No dialog waits for this promise, so the rejection is dropped here; otherwise the
              // browser would report it as unhandled.
              onExport: (formatId) => exportPage(page, formatId).catch(() => {}),
              onExportWithOptions: openExport,
            }}
          />
        </DropdownMenuContent>
      </DropdownMenu>
      <LazyMovePageDialog pageId={opened === 'move' ? page.id : null} opener="pageMenu" onClose={close} />
      {hasOpened && (
        <OverlayPart onCancel={cancel}>
          <PageExportDialog
            isOpen={opened === 'export'}
            onClose={close}
            page={page}
            subpageCount={subpageCount}
            onConfirmExport={(formatId, options) => exportPage(page, formatId, options)}
          />
          <VersionHistoryDialog page={page} isOpen={opened === 'versions'} onClose={close} />
        </OverlayPart>
      )}
    </>
  );
}
