import type { ClipboardEvent } from 'react';
import { LinkifiedText } from '../../core/links/LinkifiedText';
import { openLink } from '../../core/links/openLink';
import { textHasLink } from '../../shared/textLinks';
import { extractTextFromRichText } from '../engine/values/text';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { useCellInput } from './useCellInput';

/** A line that is copied as a whole, such as a cell of a spreadsheet, ends with a break. */
function pasteLine(event: ClipboardEvent): void {
  const [, line] = /^(.+)\r?\n$/.exec(event.clipboardData.getData('text/plain')) ?? [];
  if (!line) return;
  event.preventDefault();
  document.execCommand('insertText', false, line);
}

/** A text is a live field, ready to type into. Until that is written in, its links lie over it. */
export function TextCell(props: CellProps) {
  const { inputProps, shownText } = useCellInput<HTMLTextAreaElement>(props, extractTextFromRichText(props.value));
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
      {textHasLink(shownText) && (
        <span className={styles.links}>
          <LinkifiedText
            value={shownText}
            isCopy
            linkClassName="notion-cell-link"
            onLinkClick={(event, href) => void openLink(href, { event })}
          />
        </span>
      )}
    </label>
  );
}
