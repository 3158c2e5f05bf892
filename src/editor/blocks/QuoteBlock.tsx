import { TextSurface } from '../text/TextSurface';
import type { BlockComponentProps } from './blockProps';

export function QuoteBlock({ data, onChange, isActive, onFocus, readOnly, editorBackgroundHex }: BlockComponentProps) {
  return (
    <blockquote className="quote-block" dir="auto">
      <TextSurface
        block={data}
        isActive={isActive}
        onActivate={onFocus}
        readOnly={readOnly}
        backgroundHex={editorBackgroundHex}
        ariaLabel="Quote"
        placeholder="Empty quote"
        displayPlaceholder="Empty quote"
        onChange={(children) => onChange({ children })}
      />
    </blockquote>
  );
}
