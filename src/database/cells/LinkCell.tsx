import { Pencil } from 'lucide-react';
import { linkValueToText } from '../../core/links/linkValues';
import { extractTextFromRichText } from '../engine/values/text';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { RestingCell } from './RestingCell';
import { pressAtRest } from './restingFocus';
import { useCellInput } from './useCellInput';
import { linkOf } from './values/valueTexts';

const KINDS = {
  url: { input: 'url', toText: linkValueToText },
  email: { input: 'email', toText: extractTextFromRichText },
  phone_number: { input: 'tel', toText: extractTextFromRichText },
} as const;

type LinkKind = keyof typeof KINDS;

/** Web, mail and telephone addresses: links, with a way to edit them beside. */
export function LinkCell({ kind, ...props }: CellProps & { kind: LinkKind }) {
  if (props.isEditing) return <LinkField {...props} kind={kind} />;
  const { text, href } = linkOf(kind, props.value);
  if (!text) return <RestingCell {...props} />;
  const edit = () => props.onCellClick?.(props.row.id, props.property.property_id);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: widens where the button beside the link can be pressed
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div className={styles.link} title={text} onClick={edit}>
      {href ? (
        <a
          href={href}
          onClick={(event) => event.stopPropagation()}
          {...(kind === 'url' && { target: '_blank', rel: 'noopener noreferrer' })}
        >
          {text}
        </a>
      ) : (
        <span>{text}</span>
      )}
      <button
        type="button"
        data-opens-value
        className={styles.editLink}
        aria-label={`Edit ${props.label}`}
        title="Edit"
        // Whoever has opened the link does not begin another address with the next letter.
        onKeyDown={(event) => pressAtRest(event, edit)}
        onClick={(event) => {
          event.stopPropagation();
          edit();
        }}
      >
        <Pencil aria-hidden />
      </button>
    </div>
  );
}

function LinkField({ kind, ...props }: CellProps & { kind: LinkKind }) {
  const { input, toText } = KINDS[kind];
  // Half of one address and half of another make no third one.
  const { inputProps } = useCellInput<HTMLInputElement>(props, toText(props.value), (typed) => typed);
  return (
    <input
      {...inputProps}
      // Of a field for mail addresses, browsers tell nobody where the caret is.
      type="text"
      inputMode={input}
      autoCapitalize="none"
      spellCheck={false}
      className={styles.field}
      aria-label={props.label}
    />
  );
}
