/*
 * Chooses what to draw for a block by its type. Types in the local table are drawn by the editor's
 * own components, after a missing text has been filled in. Other types go to the components
 * supplied through the context's slots, and if none fits, to the nested blocks or the plain text.
 * Callouts lead back into the same entry point for their images, and containers get a function for
 * drawing their nested blocks.
 */
import type { ReactNode } from 'react';
import { getNestedBlocks } from '../../shared/blocks/blocks';
import { type BlockType, traitsOf } from '../../shared/blocks/blockTypes';
import { getRichTextPlainText } from '../../shared/blocks/plainText';
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import type { EditorContextValue } from '../page/EditorContext';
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

/**
 * One shared array, so that an empty block gets the same children on each render.
 */
const EMPTY_TEXT = [{ text: '' }];

/** The block with a text to write in, even if none was stored. */
function withText(block: EditorBlock): EditorBlock {
  return block.children && block.children.length > 0 ? block : { ...block, children: EMPTY_TEXT };
}

function withMediaAddress(block: EditorBlock): EditorBlock {
  const { url, src } = asRecord(block.properties);
  // The block's own address goes first, then url and src from its properties; blank strings are
  // passed over. With url "  " and src " a.png ", the result is "a.png". If none is usable, the
  // address is an empty string and never undefined.
  const address = [block.url, url, src].find((value) => typeof value === 'string' && value.trim() !== '');
  return { ...withText(block), url: typeof address === 'string' ? address.trim() : '' };
}

export interface RenderBlockOptions {
  props: BlockComponentProps;
  context: EditorContextValue;
  listIndex: number | null;
  renderNestedBlocks: (blocks: readonly EditorBlock[]) => ReactNode;
}

/**
 * Here text holds the same props, but with data that is sure to have children; props keeps the
 * data as stored.
 */
type Draw = (block: RenderBlockOptions & { text: BlockComponentProps }) => ReactNode;

const drawListItem =
  (listType: 'bulleted-list' | 'numbered-list'): Draw =>
  ({ text, listIndex, renderNestedBlocks }) => (
    <ListItemBlock {...text} {...{ listType, listIndex, renderNestedBlocks }} />
  );

/** The blocks that the editor draws by itself. */
const COMPONENTS = {
  paragraph: ({ text }) => <TextBlock {...text} />,
  'heading-1': ({ text }) => <HeadingBlock {...text} level={1} />,
  'heading-2': ({ text }) => <HeadingBlock {...text} level={2} />,
  'heading-3': ({ text }) => <HeadingBlock {...text} level={3} />,
  'bulleted-list': drawListItem('bulleted-list'),
  'numbered-list': drawListItem('numbered-list'),
  to_do: ({ text }) => <TodoBlock {...text} />,
  code: ({ text }) => <CodeBlock {...text} />,
  quote: ({ text }) => <QuoteBlock {...text} />,
  toggle: ({ text }) => <ToggleBlock {...text} />,
  // The rest holds the options without text, since renderBlockByType works that out anew for the
  // image. Only data and onChange are replaced, so changes go to the callout's media, and no list
  // number is passed on.
  callout: ({ text, ...callout }) => (
    <CalloutBlock
      {...text}
      renderMedia={(data, onChange) =>
        renderBlockByType({ ...callout, props: { ...callout.props, data, onChange }, listIndex: null })
      }
    />
  ),
  // This and the structural blocks below take the stored data, because they have no text of their
  // own to fill in.
  table: ({ props }) => <SimpleTableBlock data={props.data} />,
  table_of_contents: ({ props }) => <TableOfContentsBlock data={props.data} isActive={props.isActive} />,
  column_list: ({ props, renderNestedBlocks }) => (
    <ColumnListBlock data={props.data} renderNestedBlocks={renderNestedBlocks} />
  ),
  column: ({ props, renderNestedBlocks }) => <ColumnBlock {...props} renderNestedBlocks={renderNestedBlocks} />,
  divider: () => (
    <div className="notion-divider-block">
      <hr className="notion-divider-line" />
    </div>
  ),
} satisfies Partial<Record<BlockType, Draw>>;

/** The types whose components other areas bring. */
export type SlotBlockType = Exclude<BlockType, keyof typeof COMPONENTS | 'database'>;

/**
 * A stored type can be any string, so only the table's own keys count, not inherited ones such as
 * "toString". The check also narrows the type for the lookup.
 */
const isDrawnHere = (type: string): type is keyof typeof COMPONENTS => Object.hasOwn(COMPONENTS, type);

/** The component for a block's type. What no component knows shows its text and stays as it is. */
export function renderBlockByType(options: RenderBlockOptions): ReactNode {
  const { props } = options;
  const { type } = props.data;
  if (!isDrawnHere(type)) return renderForeignBlock(options);
  const draw: Draw = COMPONENTS[type];
  return draw({ ...options, text: { ...props, data: withText(props.data) } });
}

/**
 * The order matters: the database slot, then a component for the type, then nested blocks, then
 * bare text. A database without its slot goes through the later steps like any other type.
 */
function renderForeignBlock({ props, context, renderNestedBlocks }: RenderBlockOptions): ReactNode {
  const { data, onChange, isActive, onFocus, readOnly } = props;
  const { renderDatabase, renderBlock: components } = context.slots();
  const userId = context.userId();
  if (data.type === 'database' && renderDatabase) {
    return renderDatabase({ data, onChange, isActive, userId, onRowClick: context.handleRowClick });
  }
  const Component = components?.[data.type];
  if (Component) {
    // Media blocks get one trimmed address in url, so their components need not look into the
    // properties. Other types receive their data untouched.
    return (
      <Component
        data={traitsOf(data.type).isMedia ? withMediaAddress(data) : data}
        {...{ onChange, isActive, onFocus, readOnly, userId, renderNestedBlocks }}
      />
    );
  }
  // An unknown container still shows its contents; only a block without nested blocks is reduced
  // to its text.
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
