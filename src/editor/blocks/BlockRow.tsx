import { memo, type ReactNode, use, useMemo } from 'react';
import { cx } from '../../kit/cx';
import { getNestedBlocks, isBlockLike } from '../../shared/blocks/blocks';
import { traitsOf } from '../../shared/blocks/blockTypes';
import { isColorableBlock } from '../../shared/contentColors';
import type { EditorBlock } from '../../shared/records';
import { ArrivingImages } from '../media/ArrivingImages';
import { useArrivingImages } from '../media/imagePlaces';
import { findLists, numberListItems } from '../model/blockLists';
import { isClosed } from '../model/textRange';
import { PageLookContext, useEditor, useRowView } from '../page/EditorContext';
import { BlockBoundary } from './BlockBoundary';
import { BlockControls } from './BlockControls';
import { getBlockLook } from './blockLook';
import type { BlockComponentProps } from './blockProps';
import { renderBlockByType } from './renderBlock';

interface BlockRowProps {
  id: string;
  /** The block itself, when it stands inside another one; the store hands out the page's own blocks. */
  nested?: EditorBlock;
  /** The number of a nested item. */
  listIndex?: number;
  otherItems?: string;
}

/** Imports and other types leave blocks in a text: they stand below it. Lists and columns place theirs themselves. */
const blocksBelowText = (block: EditorBlock): EditorBlock[] =>
  traitsOf(block.type).nested === 'below' && !isClosed(block) ? getNestedBlocks(block) : [];

/** One block on the page: its frame, its controls, and the component of its type. */
export const BlockRow = memo(function BlockRow({ id, nested, listIndex, otherItems }: BlockRowProps) {
  const context = useEditor();
  const { editor, operations } = context;
  const view = useRowView(id);
  const look = use(PageLookContext);
  const block = nested ?? view.block;
  const arriving = useArrivingImages(id);

  const actions = useMemo(
    () => ({
      onChange: (changes: Partial<EditorBlock>) => editor.handleBlockChange(id, changes),
      onAddBlock: operations.handleAddBlock,
      onDeleteBlock: operations.handleDeleteBlock,
      onFocus: () => editor.store.setActive(id),
    }),
    [editor, operations, id],
  );

  if (!block) return null;
  const { appearance, backgroundHex, style } = getBlockLook(block, look);
  const inside = blocksBelowText(block);
  const others = nested ? otherItems : view.otherItems;
  const props: BlockComponentProps = {
    ...actions,
    data: block,
    isActive: view.isActive,
    readOnly: look.readOnly,
  };
  const row = (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: says which blocks are selected; the toolbar says how many
    <div
      id={`block-${id}`}
      className={cx(
        'block-container',
        view.isSelected && 'block-container-selected',
        isColorableBlock(block) && 'block-container-color-supported',
      )}
      data-block-type={block.type}
      data-block-id={id}
      aria-selected={view.isSelected || undefined}
    >
      <div className="block-selection-hit-zone" data-block-selection-handle="true" aria-hidden />
      {(view.hasControls || view.isActive) && !look.readOnly && block.type !== 'column' && (
        <BlockControls
          block={block}
          isNested={nested !== undefined}
          isVisible={view.hasControls}
          appearance={appearance}
          backgroundHex={backgroundHex}
        />
      )}
      <div
        className="block-content-surface"
        data-block-content="true"
        style={style}
        {...(others !== undefined && { role: 'list', 'aria-owns': others || undefined })}
      >
        <BlockBoundary block={block}>
          {renderBlockByType({ props, context, listIndex: listIndex ?? view.listIndex, renderNestedBlocks })}
        </BlockBoundary>
        {inside.length > 0 && <div className="list-item-nested">{renderNestedBlocks(inside)}</div>}
      </div>
    </div>
  );
  // A callout holds its images itself.
  const places = block.type === 'callout' ? null : arriving;
  // Always in one frame: a row that was drawn anew would take the focus.
  return (
    <>
      {places && <ArrivingImages places={places} placement="above" />}
      {row}
      {places && <ArrivingImages places={places} placement="below" />}
    </>
  );
});

function renderNestedBlocks(blocks: readonly EditorBlock[]): ReactNode {
  const shown = blocks.filter(isBlockLike);
  const [numbers, lists] = [numberListItems(shown), findLists(shown)];
  return shown.map((block) => (
    <BlockRow
      key={block.id}
      id={block.id}
      nested={block}
      listIndex={numbers.get(block.id)}
      otherItems={lists.get(block.id)}
    />
  ));
}
