/*
 * Offers the starting choices on a page that has nothing in it yet: write, pick a template,
 * import, or make a database. It decides from the page's type and lock whether to appear at all,
 * and hands each choice to the page chrome, the template gallery, the import dialog or the block
 * operations. It keeps no state of its own.
 */
import { Database, FileText, LayoutTemplate, type LucideIcon, Upload } from 'lucide-react';
import { useImportDialog } from '../../capture';
import { cx } from '../../kit/cx';
import { hasPressClosed } from '../../kit/hand/secondPress';
import { useEditor } from '../page/EditorContext';
import type { PageChrome } from '../page/notionPageProps';
import { openPageTemplates } from './PageTemplates';
import styles from './templates.module.css';

/** The ways to begin a blank page. */
export function EmptyPageHelper({ chrome }: { chrome: PageChrome }) {
  const { editor, operations } = useEditor();
  const { openImportDialog } = useImportDialog();
  // This return has to stay below the hooks, which React needs in the same order on every render.
  if (chrome.page.type !== 'page' || chrome.isLocked) return null;
  // A plain function that returns elements, not a component, so calling it inside the render
  // mounts nothing new.
  const option = (Icon: LucideIcon, title: string, description: string, onClick: () => void) => (
    <button type="button" className={cx('helper-option-btn', styles.option)} onClick={onClick}>
      <Icon aria-hidden />
      <strong>{title}</strong>
      <span>{description}</span>
    </button>
  );
  return (
    <div
      className={cx('empty-page-helper', styles.starter)}
      onPointerUp={({ target }) => {
        // A press on the free area around the options begins writing, as "Empty page" does.
        // Presses on a button are left to its own onClick.
        if (target instanceof Element && !target.closest('button') && !hasPressClosed()) chrome.focusFirstBlock();
      }}
    >
      <div className={cx('helper-options-grid', styles.options)}>
        {option(FileText, 'Empty page', 'Start from scratch', chrome.focusFirstBlock)}
        {option(LayoutTemplate, 'Templates', 'Browse pre-defined layouts', () => openPageTemplates(editor))}
        {openImportDialog && option(Upload, 'Import', 'Upload a Notion export ZIP', () => openImportDialog())}
        {option(Database, 'Database', 'Create a structured table', () => {
          // The first block is looked up at the click, so it is the one that the page has by then.
          operations.replaceByType(editor.blocks[0]?.id ?? '', 'database');
          chrome.focusTitle();
        })}
      </div>
    </div>
  );
}
