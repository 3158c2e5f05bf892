import type { ReactNode } from 'react';
import { getNestedBlocks } from '../../shared/blocks/blocks';
import { getRichTextPlainText } from '../../shared/blocks/plainText';
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { type EditorContextValue, useRowView } from '../page/EditorContext';
import type { BlockComponentProps } from './blockProps';
import { CalloutBlock } from './CalloutBlock';
import { CodeBlock } from './CodeBlock';
import { ColumnBlock, ColumnListBlock } from './ColumnBlocks';
import { HeadingBlock } from './HeadingBlock';
import { ListItemBlock } from './ListItemBlock';
import { QuoteBlock } from './QuoteBlock';
import { SimpleTableBlock } from './SimpleTableBlock';
import { TableOfContentsBlock } from './TableOfContentsBlock';
import { TextBlock } from './TextBlock';
import { TodoBlock } from './TodoBlock';
import { ToggleBlock } from './ToggleBlock';

const EMPTY_TEXT = [{ text: '' }];

/** The block with a text to write in, even if none was stored. */
function withText(block: EditorBlock): EditorBlock {
  return block.children && block.children.length > 0 ? block : { ...block, children: EMPTY_TEXT };
}

function withMediaAddress(block: EditorBlock): EditorBlock {
  const { url, src } = asRecord(block.properties);
  const address = [block.url, url, src].find((value) => typeof value === 'string' && value.trim() !== '');
  return { ...withText(block), url: typeof address === 'string' ? address.trim() : '' };
}

const MEDIA_TYPES = new Set(['image', 'file', 'embed', 'audio', 'video']);

export interface RenderBlockOptions {
  props: BlockComponentProps;
  context: EditorContextValue;
  listIndex: number | null;
  renderNestedBlocks: (blocks: readonly EditorBlock[]) => ReactNode;
}

/** The component for a block's type. What no component knows shows its text and stays as it is. */
export function renderBlockByType({ props, context, listIndex, renderNestedBlocks }: RenderBlockOptions): ReactNode {
  const { data } = props;
  const text = { ...props, data: withText(data) };
  switch (data.type) {
    case 'paragraph':
      return <TextBlock {...text} />;
    case 'heading-1':
      return <HeadingBlock {...text} level={1} />;
    case 'heading-2':
      return <HeadingBlock {...text} level={2} />;
    case 'heading-3':
      return <HeadingBlock {...text} level={3} />;
    case 'bulleted-list':
    case 'numbered-list':
      return (
        <ListItemBlock {...text} listType={data.type} listIndex={listIndex} renderNestedBlocks={renderNestedBlocks} />
      );
    case 'to_do':
      return <TodoBlock {...text} />;
    case 'code':
      return <CodeBlock {...text} />;
    case 'quote':
      return <QuoteBlock {...text} />;
    case 'toggle':
      return <ToggleBlock {...text} />;
    case 'callout':
      return (
        <CalloutBlock
          {...text}
          renderMedia={(image, onChange) =>
            renderBlockByType({
              props: { ...props, data: image, onChange },
              context,
              listIndex: null,
              renderNestedBlocks,
            })
          }
        />
      );
    case 'table':
      return <SimpleTableBlock data={data} />;
    case 'table_of_contents':
      return <TableOfContentsBlock data={data} isActive={props.isActive} />;
    case 'column_list':
      return <ColumnListBlock data={data} renderNestedBlocks={renderNestedBlocks} />;
    case 'column':
      return <ColumnBlock {...props} renderNestedBlocks={renderNestedBlocks} />;
    case 'divider':
      return (
        <div className="notion-divider-block">
          <hr className="notion-divider-line" />
        </div>
      );
    default:
      return renderForeignBlock({ props, context, listIndex, renderNestedBlocks });
  }
}

/** Draws itself anew once the database is stored, also inside another block. */
function StoredDatabase({ id, children }: { id: string; children: ReactNode }) {
  if (!useRowView(id).isPreparing) return children;
  return (
    <div className="block-fallback-text" role="status">
      Creating the database...
    </div>
  );
}

function renderForeignBlock({ props, context, renderNestedBlocks }: RenderBlockOptions): ReactNode {
  const { data, onChange, isActive, onFocus, readOnly, editorBackgroundHex } = props;
  const { renderDatabase, renderBlock: components } = context.slots();
  const userId = context.userId();
  if (data.type === 'database' && renderDatabase) {
    const database = renderDatabase({ data, onChange, isActive, userId, onRowClick: context.handleRowClick });
    return <StoredDatabase id={data.id}>{database}</StoredDatabase>;
  }
  const Component = components?.[data.type];
  if (Component) {
    return (
      <Component
        data={MEDIA_TYPES.has(data.type) ? withMediaAddress(data) : data}
        {...{ onChange, isActive, onFocus, readOnly, editorBackgroundHex, userId, renderNestedBlocks }}
      />
    );
  }
  const nested = getNestedBlocks(data);
  if (nested.length > 0) {
    return (
      <div className={`nested-blocks nested-blocks-${data.type}`} data-block-type={data.type}>
        {renderNestedBlocks(nested)}
      </div>
    );
  }
  return (
    <div className="block-fallback-text" data-block-type={data.type}>
      {getRichTextPlainText(data.children)}
    </div>
  );
}
