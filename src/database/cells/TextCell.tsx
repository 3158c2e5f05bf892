import type { ClipboardEvent } from 'react';
import { LinkifiedText } from '../../core/links/LinkifiedText';
import { openLink } from '../../core/links/openLink';
import { textHasLink } from '../../shared/textLinks';
import { extractTextFromRichText } from '../engine/values/text';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { RestingCell } from './RestingCell';
import { useCellInput } from './useCellInput';

/** The first letter after a press must not replace a text that somebody wants to go on with. */
function goOnAtEnd(): void {
  queueMicrotask(() => {
    const { activeElement: field } = document;
    if (field instanceof HTMLTextAreaElement) field.setSelectionRange(field.value.length, field.value.length);
  });
}

/** A text is a live field, ready to type into. One with links shows them until it is edited. */
export function TextCell(props: CellProps) {
  const text = extractTextFromRichText(props.value);
  if (props.isEditing || !textHasLink(text)) return <LiveText {...props} text={text} />;
  return (
    <RestingCell {...props} title={text} onPress={goOnAtEnd}>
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

/** A line that is copied as a whole, such as a cell of a spreadsheet, ends with a break. */
function pasteLine(event: ClipboardEvent): void {
  const [, line] = /^(.+)\r?\n$/.exec(event.clipboardData.getData('text/plain')) ?? [];
  if (!line) return;
  event.preventDefault();
  document.execCommand('insertText', false, line);
}

function LiveText({ text, ...props }: CellProps & { text: string }) {
  const { inputProps, shownText } = useCellInput<HTMLTextAreaElement>(props, text);
  const [first, ...others] = shownText.split('\n');
  return (
    // The copy of the text behind the field makes it as high as its lines, in tables that wrap them.
    <label
      className={styles.liveText}
      data-text={`${shownText}\n`}
      data-line={others.length > 0 ? `${first} …` : undefined}
    >
      <textarea
        {...inputProps}
        data-opens-value
        rows={1}
        aria-label={props.label}
        onPaste={pasteLine}
        onBlur={(event) => {
          // A long text shows its beginning again.
          event.currentTarget.scrollTo?.(0, 0);
          inputProps.onBlur(event);
        }}
      />
    </label>
  );
}
