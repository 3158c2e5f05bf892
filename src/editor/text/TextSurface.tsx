/*
 * Shows a block's text either as a live editor or as static markup, depending on whether the block
 * is active and writable. Both draw from the same text runs, while the nested blocks stay out of
 * the editor and are put back behind the text on every change. Pasted blocks are sorted here
 * first: they go beside this block, to the caller's own handler, into the text at the selection,
 * or back to the editor as an ordinary paste.
 */
import { memo, useMemo } from 'react';
import { cx } from '../../kit/cx';
import { getNestedBlocks, getTextRuns, isFramedBlock } from '../../shared/blocks/blocks';
import type { EditorBlock } from '../../shared/records';
import { isTextOfBlocks, readBlockClipboard } from '../model/clipboard';
import { richTextToDisplayHtml } from '../model/displayMarkup';
import { holdMoreThanText, pasteBlocksBeside } from '../model/pasteBlocks';
import { useEditor } from '../page/EditorContext';
import { getRichTextDisplayProps } from './displayText';
import { RichTextEditor, type RichTextEditorProps } from './RichTextEditor';

interface TextSurfaceProps extends Omit<RichTextEditorProps, 'onChange' | 'onFocus' | 'spans'> {
  block: EditorBlock;
  /** Receives the new text, and behind it the blocks that stand in this one. */
  onChange: (children: NonNullable<EditorBlock['children']>) => void;
  isActive: boolean;
  /** Makes the block the one that is edited. */
  onActivate: () => void;
  /** Stands for `placeholder` while nobody writes in the text. */
  displayPlaceholder?: string;
  displayClassName?: string;
}

/** A block's text: an editor while it is written in, plain markup otherwise. */
export function TextSurface({
  block,
  isActive,
  onActivate,
  displayPlaceholder,
  displayClassName,
  onChange,
  onBackspaceEmpty,
  ...editorProps
}: TextSurfaceProps) {
  const { operations } = useEditor();
  // The same block keeps the same array, so the editor, which compares incoming text whenever its
  // spans change identity, is not set to work by unrelated renders.
  const spans = useMemo(() => getTextRuns(block), [block]);
  if (isActive && !editorProps.readOnly) {
    const nested = getNestedBlocks(block);
    return (
      <RichTextEditor
        {...editorProps}
        isActive
        spans={spans}
        onFocus={onActivate}
        onChange={(text) => onChange([...text, ...nested])}
        onPaste={(event, target) => {
          const blocks = readBlockClipboard(event.clipboardData);
          const at = { start: target.selectionStart, end: target.selectionEnd };
          const isText = isTextOfBlocks(event.clipboardData);
          // True unless the selection covers the whole text: a caret in "hello" gives 0 < 5,
          // selecting all gives 5 < 5, and an empty text gives 0 < 0.
          const isFilled = at.end - at.start < target.text.length;
          const [first] = blocks;
          // Tested before the caller's onPaste, which therefore never sees a paste that ends up
          // beside the block.
          if (first && !isText && (isFilled || (isFramedBlock(block) && first.type !== 'paragraph'))) {
            operations.handlePasteBlocks(block.id, blocks, at, pasteBlocksBeside);
            return true;
          }
          if (editorProps.onPaste?.(event, target)) return true;
          // False hands the paste back to the editor. Without holdMoreThanText, that takes a
          // clipboard marked as text or fewer than two blocks, so two unmarked blocks still go on
          // to handlePasteBlocks.
          if (!holdMoreThanText(blocks) && (isText || blocks.length < 2)) return false;
          operations.handlePasteBlocks(block.id, blocks, at);
          return true;
        }}
        // The blocks inside would go with it.
        onBackspaceEmpty={nested.length > 0 ? undefined : onBackspaceEmpty}
      />
    );
  }
  // An active but read-only block comes here too. The label is passed only while every span is
  // empty, since otherwise the text speaks for itself.
  return (
    <DisplayText
      html={richTextToDisplayHtml(spans, displayPlaceholder ?? editorProps.placeholder)}
      label={spans.some((span) => span.text !== '') ? undefined : editorProps.ariaLabel}
      className={displayClassName}
      onActivate={onActivate}
    />
  );
}

interface DisplayTextProps {
  html: string;
  label?: string;
  className?: string;
  onActivate: () => void;
}

/**
 * The memo skips a render only if onActivate also keeps its identity; an inline callback from the
 * parent would defeat it.
 */
const DisplayText = memo(function DisplayText({ html, label, className, onActivate }: DisplayTextProps) {
  return (
    <div
      {...getRichTextDisplayProps(onActivate, { label, hasLinks: html.includes('<a ') })}
      className={cx('rich-text-display', className)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: made by richTextToDisplayHtml, which escapes all text
      dangerouslySetInnerHTML={{ __html: html }}
    />
  );
});
