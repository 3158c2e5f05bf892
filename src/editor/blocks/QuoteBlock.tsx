/*
 * Draws a quote as an editable text surface inside a blockquote and passes its changes on as the
 * block's new children.
 */
import { TextSurface } from '../text/TextSurface';
import { type BlockComponentProps, textPropsOf } from './blockProps';

export function QuoteBlock(props: BlockComponentProps) {
  return (
    <blockquote className="quote-block" dir="auto">
      <TextSurface
        {...textPropsOf(props)}
        ariaLabel="Quote"
        placeholder="Empty quote"
        onChange={(children) => props.onChange({ children })}
      />
    </blockquote>
  );
}
