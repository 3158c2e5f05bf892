import { Pencil } from 'lucide-react';
import { linkValueToText, parseLinkValue } from '../../core/links/linkValues';
import type { PropertyValue } from '../../shared/databaseTypes';
import { extractTextFromRichText } from '../engine/values/text';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { RestingCell } from './RestingCell';
import { useCellInput } from './useCellInput';
import { EMPTY, phoneLinkOf } from './values/valueTexts';

const trimmed = (value: PropertyValue) => extractTextFromRichText(value).trim();

const KINDS = {
  url: {
    input: 'url',
    toText: linkValueToText,
    read: (value: PropertyValue) => parseLinkValue(value, { allowProtocolLess: true }),
  },
  email: {
    input: 'email',
    toText: extractTextFromRichText,
    read: (value: PropertyValue) => ({ text: trimmed(value), href: trimmed(value) && `mailto:${trimmed(value)}` }),
  },
  phone_number: {
    input: 'tel',
    toText: extractTextFromRichText,
    read: (value: PropertyValue) => {
      const href = phoneLinkOf(trimmed(value));
      // A phone number without digits counts as empty.
      return { text: href && trimmed(value), href };
    },
  },
} as const;

type LinkKind = keyof typeof KINDS;

/** Web, mail and telephone addresses: links, with a way to edit them beside. */
export function LinkCell({ kind, ...props }: CellProps & { kind: LinkKind }) {
  if (props.isEditing) return <LinkField {...props} kind={kind} />;
  const { text, href } = KINDS[kind].read(props.value);
  if (!text) return <RestingCell {...props} />;
  const edit = () => props.onCellClick?.(props.row.id, props.property.property_id);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: widens where the button beside the link can be pressed
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div className={styles.link} title={text || EMPTY} onClick={edit}>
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
        className={styles.editLink}
        aria-label={`Edit ${props.label}`}
        title="Edit"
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
  const { inputProps } = useCellInput<HTMLInputElement>(props, toText(props.value));
  return <input {...inputProps} type={input} className={styles.field} aria-label={props.label} />;
}
