import { headingAnchor } from '../model/headingAnchors';
import { TextSurface } from '../text/TextSurface';
import type { BlockComponentProps } from './blockProps';

export function HeadingBlock({
  data,
  level,
  onChange,
  onAddBlock,
  isActive,
  onFocus,
  readOnly,
  editorBackgroundHex,
}: BlockComponentProps & { level: 1 | 2 | 3 }) {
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
      dir="auto"
    >
      <TextSurface
        block={data}
        isActive={isActive}
        onActivate={onFocus}
        readOnly={readOnly}
        backgroundHex={editorBackgroundHex}
        ariaLabel={name}
        placeholder={name}
        displayPlaceholder={name}
        onChange={(children) => onChange({ children })}
        onEnter={() => onAddBlock('paragraph', data)}
      />
    </div>
  );
}
