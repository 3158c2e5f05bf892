import { getTextRuns } from '../model/blocks';
import { headingAnchor } from '../model/headingAnchors';
import { TextSurface } from '../text/TextSurface';
import { type BlockComponentProps, textPropsOf } from './blockProps';

export function HeadingBlock({ level, ...props }: BlockComponentProps & { level: 1 | 2 | 3 }) {
  const { data, onChange, onAddBlock } = props;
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
        onEnter={() => onAddBlock('paragraph', data)}
      />
    </div>
  );
}
