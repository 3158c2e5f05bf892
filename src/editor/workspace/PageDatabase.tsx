import { dequal } from 'dequal';
import { memo, type ReactNode, use, useEffect, useMemo, useState } from 'react';
import { AppPart } from '../../core/app/AppPart';
import { isPageTrashed } from '../../data/pages/pageFlags';
import { useTrashPlace } from '../../data/pages/trashState';
import { NotionDatabase, preloadDatabase } from '../../database/controls';
import { toRichText } from '../../database/engine/values/text';
import { databaseIdOf } from '../../database/session/databaseId';
import { findBlock, replaceBlock } from '../../shared/blocks/blockTree';
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { useIsNear } from '../media/useIsNear';
import {
  type DatabaseSlotProps,
  PageLookContext,
  PageTitleContext,
  useEditor,
  useRowView,
} from '../page/EditorContext';
import { trashNotice } from './noticePart';
import styles from './PageDatabase.module.css';

/** What nobody has scrolled to yet, by the functions that show it. */
const unseen = new Set<() => void>();
const LONGEST_WAIT_MS = 5000;

/** A browser that prints does not wait for a database, so the keys for printing load those that were never in sight. */
async function loadBeforePrint(event: KeyboardEvent): Promise<void> {
  const isPrint = (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && event.key === 'p';
  if (!isPrint || unseen.size === 0) return;
  event.preventDefault();
  for (const show of [...unseen]) show();
  const end = performance.now() + LONGEST_WAIT_MS;
  for (let quiet = 0; quiet < 3 && performance.now() < end; quiet += 1) {
    await new Promise((resolve) => setTimeout(resolve, 100));
    if (document.querySelector('.database-loading')) quiet = 0;
  }
  window.print();
}

/** Renders its children once they are near the viewport. */
function WhenNear({ children }: { children: ReactNode }) {
  const [isNear, place] = useIsNear();
  const [isPrinted, setPrinted] = useState(false);
  const isShown = isNear || isPrinted;
  useEffect(() => {
    if (isShown) return;
    const show = () => setPrinted(true);
    unseen.add(show);
    document.addEventListener('keydown', loadBeforePrint);
    return () => {
      unseen.delete(show);
    };
  }, [isShown]);
  return isShown ? children : <div ref={place} className={styles.place} />;
}

/** Everything that a database takes from its block; what else changes in the block does not draw it anew. */
const inputsOf = ({ data: { id, type, properties }, ...props }: DatabaseSlotProps) => ({
  ...props,
  data: { id, type, properties },
});
const isSameDatabase = (before: DatabaseSlotProps, after: DatabaseSlotProps) =>
  dequal(inputsOf(before), inputsOf(after));

/** A database in a page, or the database that is the page. */
export const PageDatabase = memo(function PageDatabase(props: DatabaseSlotProps) {
  const { data, isActive, userId, onRowClick } = props;
  const { editor, page } = useEditor();
  const { readOnly } = use(PageLookContext);
  const pageTitle = use(PageTitleContext);
  const isPage = page()?.id === data.id;
  const { isPreparing } = useRowView(data.id);
  const databaseId = databaseIdOf(data);
  // The page that is the database says so itself.
  const place = useTrashPlace(isPage || isPreparing ? null : databaseId);
  useEffect(() => {
    // Browsers remember files that they could not load.
    if (isPreparing && navigator.onLine) preloadDatabase();
  }, [isPreparing]);
  const shown = useMemo(
    () => (isPage ? { ...data, properties: { ...asRecord(data.properties), title: toRichText(pageTitle) } } : data),
    [data, isPage, pageTitle],
  );
  // The database saves its own changes; the page only updates its copy.
  const onChange = ({ id, properties }: EditorBlock) => {
    const block = findBlock(editor.blocks, id);
    if (block) editor.document.showText(replaceBlock(editor.blocks, id, { ...block, properties }));
  };
  if (isPreparing) {
    return (
      <div className="block-fallback-text" role="status">
        Creating the database...
      </div>
    );
  }
  const database = (
    <NotionDatabase
      data={shown}
      onChange={onChange}
      isActive={isActive}
      isLocked={readOnly || place !== null}
      userId={userId}
      parentPageTitle={isPage ? '' : pageTitle}
      onRowClick={(event, row, options) => onRowClick(event, { ...row }, { ...options })}
    />
  );
  if (isPage) return database;
  return (
    <>
      {place && !isPageTrashed(page()) && (
        <div className={styles.notice}>
          <AppPart part={trashNotice} props={{ pageId: databaseId, isDatabase: true, place }} />
        </div>
      )}
      <WhenNear>{database}</WhenNear>
    </>
  );
}, isSameDatabase);
