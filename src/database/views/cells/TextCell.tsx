import type { KeyboardEvent } from 'react';
import { LinkifiedText } from '../../../core/links/LinkifiedText';
import { openLink } from '../../../core/links/openLink';
import { textHasLink } from '../../../core/links/textLinks';
import { extractTextFromRichText } from '../../engine/text';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { RestingCell } from './RestingCell';
import { useCellInput } from './useCellInput';

/** Arrow keys move the caret until it is at an end of the text; then the table moves on. */
function keepCaretKeys(event: KeyboardEvent<HTMLTextAreaElement>): void {
  const { selectionStart, selectionEnd, value } = event.currentTarget;
  const isMoving =
    (event.key === 'ArrowLeft' && selectionEnd > 0) || (event.key === 'ArrowRight' && selectionStart < value.length);
  if (isMoving) event.stopPropagation();
}

/** A text is a live field, ready to type into. One with links shows them until it is edited. */
export function TextCell(props: CellProps) {
  const text = extractTextFromRichText(props.value);
  if (props.isEditing || !textHasLink(text)) return <LiveText {...props} text={text} />;
  return (
    <RestingCell {...props} title={text}>
      <span className={styles.line}>
        <LinkifiedText
          value={text}
          linkClassName="notion-cell-link"
          onLinkClick={(event, href) => void openLink(href, { event })}
        />
      </span>
    </RestingCell>
  );
}

function LiveText({ text, ...props }: CellProps & { text: string }) {
  const { inputProps, shownText } = useCellInput<HTMLTextAreaElement>(props, text);
  return (
    // The copy of the text behind the field makes it as high as its lines, in tables that wrap them.
    <label className={styles.liveText} data-text={`${shownText}\n`}>
      <textarea
        {...inputProps}
        rows={1}
        aria-label={props.label}
        onBlur={(event) => {
          // A long text shows its beginning again.
          event.currentTarget.scrollTo?.(0, 0);
          inputProps.onBlur(event);
        }}
        onKeyDown={(event) => {
          keepCaretKeys(event);
          inputProps.onKeyDown(event);
        }}
      />
    </label>
  );
}
