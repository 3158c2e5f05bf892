import { dequal } from 'dequal';
import { memo, type ReactNode, use, useMemo } from 'react';
import { NotionDatabase } from '../../database/controls';
import { toRichText } from '../../database/engine/values/text';
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { useIsNear } from '../media/useIsNear';
import { findBlock, replaceBlock } from '../model/blockTree';
import { type DatabaseSlotProps, PageLookContext, useEditor } from '../page/EditorContext';
import styles from './PageDatabase.module.css';

/** Renders its children once they are near the viewport. */
function WhenNear({ children }: { children: ReactNode }) {
  const [isNear, place] = useIsNear();
  return isNear ? children : <div ref={place} className={styles.place} />;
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
  const { data, isActive, userId, parentPageTitle, onRowClick } = props;
  const { editor, page } = useEditor();
  const { readOnly } = use(PageLookContext);
  const isPage = page()?.id === data.id;
  const shown = useMemo(
    () =>
      isPage ? { ...data, properties: { ...asRecord(data.properties), title: toRichText(parentPageTitle) } } : data,
    [data, isPage, parentPageTitle],
  );
  // The database saves its own changes; the page only updates its copy.
  const onChange = ({ id, properties }: EditorBlock) => {
    const block = findBlock(editor.blocks, id);
    if (block) editor.store.setBlocks(replaceBlock(editor.blocks, id, { ...block, properties }));
  };
  const database = (
    <NotionDatabase
      data={shown}
      onChange={onChange}
      isActive={isActive}
      isLocked={readOnly}
      userId={userId}
      parentPageTitle={isPage ? '' : parentPageTitle}
      onRowClick={(event, row, options) => onRowClick(event, { ...row }, { ...options })}
    />
  );
  return isPage ? database : <WhenNear>{database}</WhenNear>;
}, isSameDatabase);
