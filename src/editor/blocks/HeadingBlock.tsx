import { getTextRuns } from '../../shared/blocks/blocks';
import { readBlockClipboard } from '../model/clipboard';
import { headingAnchor } from '../model/headingAnchors';
import { useEditor } from '../page/EditorContext';
import { TextSurface } from '../text/TextSurface';
import { type BlockComponentProps, textPropsOf } from './blockProps';

export function HeadingBlock({ level, ...props }: BlockComponentProps & { level: 1 | 2 | 3 }) {
  const { data, onChange, onAddBlock } = props;
  const { operations } = useEditor();
  const anchor = headingAnchor(data);
  const name = `Heading ${level}`;
  return (
    // The page's title is the first heading of the document.
    // biome-ignore lint/a11y/useSemanticElements: the text inside is a button or a text field, which no h element may hold
    <div
      role="heading"
      aria-level={level + 1}
      className={`heading-block heading-block-${level}`}
      id={anchor}
      data-anchor-id={anchor}
      data-heading-level={level}
      data-empty={getTextRuns(data).every(({ text }) => text === '') || undefined}
      dir="auto"
    >
      <TextSurface
        {...textPropsOf(props)}
        ariaLabel={name}
        placeholder={name}
        onChange={(children) => onChange({ children })}
        onPaste={({ clipboardData }, { selectionStart: start, selectionEnd: end }) => {
          // Several lines stay blocks, as when a section moves. One gives its words to the heading.
          const blocks = readBlockClipboard(clipboardData);
          if (blocks.length > 1) operations.handlePasteBlocks(data.id, blocks, { start, end });
          return blocks.length > 1;
        }}
        onEnter={() => onAddBlock('paragraph', data)}
      />
    </div>
  );
}
