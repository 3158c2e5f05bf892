/*
 * Chooses how one property value is shown and edited, going by the property's type. Typed values
 * under editing get a text field first; then links are picked out, and the remaining types are
 * sorted by their kind. Nothing is stored here: changes leave through onUpdate, or through the
 * host's draft by way of onEdit and setEditValue. The host therefore owns the editing state and
 * has to pass isEditing and editValue back in for an editor to appear and keep its content.
 */
import { Link2, Mail, Pencil, Phone } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { LinkifiedText } from '../../../core/links/LinkifiedText';
import { linkValueToText } from '../../../core/links/linkValues';
import { openLink } from '../../../core/links/openLink';
import type { UserInfo } from '../../../data/users/UserInfoService';
import { Checkbox, cx } from '../../../kit';
import { Pressable } from '../../../kit/Pressable';
import type { PropertyValue } from '../../../shared/databaseTypes';
import { formatDateRange, formatDateTimeForDisplay } from '../../engine/values/format';
import { isTyped, kindOf } from '../../engine/values/propertyTypes';
import { extractTextFromRichText } from '../../engine/values/text';
import { DatabaseDateEditor } from '../dates';
import { OptionPicker } from '../options/OptionPicker';
import type { OptionHost } from '../options/useOptionList';
import { PlaceCellEditor } from '../places';
import { MediaCards } from './MediaCards';
import { PersonTags } from './PeoplePicker';
import { EditButtons, PropertyField } from './PropertyField';
import { ReminderMark, reminderTextOf } from './ReminderMark';
import styles from './values.module.css';
import { EMPTY, linkOf, propertyConfigOf, propertyNameOf } from './valueTexts';

/**
 * Editing is controlled from outside. onEdit only asks for it, and the editor appears once
 * isEditing comes back true; from then on setEditValue reports the draft and editValue returns it.
 */
export interface NotionPropertyRendererProps extends OptionHost {
  /** The host holds this value in text editing. */
  isEditing?: boolean;
  /** Edits in a text area. */
  multiline?: boolean;
  /** Asks the host to start editing, with what to begin with. */
  onEdit?: (initial: PropertyValue) => void;
  onSave?: () => void;
  onCancel?: () => void;
  /** What the host holds while editing; the value itself at first. */
  editValue?: PropertyValue;
  setEditValue?: (value: PropertyValue) => void;
  /** Reads the stored value anew. */
  loadValue?: () => Promise<PropertyValue>;
  /** Names for the authors of a row. */
  userInfoMap?: ReadonlyMap<string, UserInfo>;
  className?: string;
  size?: 'default' | 'small';
}

/**
 * Stands in for callbacks the host left out, so the branches below can call them without checking.
 */
const nothing = () => {};

/**
 * Compared with the property type itself and not its kind, since each of the three has its own
 * label, icon and way to edit.
 */
const LINK_TYPES = ['url', 'email', 'phone_number'] as const;

/** One value of a row: shown, and changed where it stands. It stores nothing itself. */
export function NotionPropertyRenderer(props: NotionPropertyRendererProps) {
  const { className = '', size = 'default' } = props;
  return (
    <div className={cx('notion-property-renderer', className, `notion-property-${size}`, styles.renderer)}>
      <ValueOfType {...props} />
    </div>
  );
}

/**
 * The order of the branches matters: the text field has to be tried before the link display, or a
 * link under editing would go on being shown as a link.
 */
function ValueOfType(props: NotionPropertyRendererProps): ReactElement {
  const { property, value, isEditing = false, multiline = false, onUpdate, size = 'default' } = props;
  const { onEdit = nothing, onSave = nothing, onCancel = nothing, setEditValue = nothing } = props;
  const type = property.property_type;
  const name = propertyNameOf(property);
  const config = propertyConfigOf(property);

  // A draft of '' is kept, because only null and undefined fall back to the value; otherwise a
  // field that was just emptied would fill itself again. The stored text is passed separately from
  // the draft.
  if (isEditing && isTyped(type)) {
    return (
      <PropertyField
        type={type}
        name={name}
        value={extractTextFromRichText(props.editValue ?? value)}
        stored={type === 'url' ? linkValueToText(value) : extractTextFromRichText(value)}
        multiline={multiline}
        onChange={setEditValue}
        onSave={onSave}
        onCancel={onCancel}
      />
    );
  }

  // Searching the list, instead of testing for membership, gives a result narrowed to the three
  // link types, which LinkValue needs to index its table.
  const linkType = LINK_TYPES.find((known) => known === type);
  if (linkType) return <LinkValue type={linkType} name={name} value={value} onEdit={onEdit} />;

  const kind = kindOf(type);
  // There is no default case. As the function must return an element, strict type checking reports
  // a kind that is added without a case here.
  switch (kind) {
    case 'place':
      // Saving counts as done unless onUpdate answers false, so an answer of undefined is a
      // success. Without onUpdate the result is false, since nothing took the place.
      return (
        <PlaceCellEditor
          value={value}
          label={name || 'Place'}
          config={config}
          onSave={async (place) => (await onUpdate?.(place)) !== false && onUpdate !== undefined}
        />
      );
    case 'checkbox':
      return (
        // biome-ignore lint/a11y/noLabelWithoutControl: the kit's box is the control
        <label className={styles.check}>
          <Checkbox checked={Boolean(value)} onCheckedChange={(isChecked) => onUpdate?.(isChecked)} />
          {value ? 'Checked' : 'Unchecked'}
        </label>
      );
    case 'option':
    case 'options':
      // Gets all props, because the picker is also an OptionHost and needs more than the value.
      return <OptionPicker {...props} />;
    case 'files':
      return (
        <MediaCards
          name={name || 'Files'}
          value={value}
          onUpdate={onUpdate}
          loadValue={props.loadValue}
          isSmall={size === 'small'}
        />
      );
    case 'date':
      if (isEditing) {
        return (
          <div className={styles.editing}>
            <DatabaseDateEditor
              presentation="inline"
              value={props.editValue ?? value}
              config={config}
              onChange={(date) => {
                // Each change goes to the draft, which the editor shows next, and to onUpdate in
                // the same step. The date does not wait for the save button to be passed on.
                setEditValue(date);
                onUpdate?.(date);
              }}
            />
            <EditButtons onSave={onSave} onCancel={onCancel} />
          </div>
        );
      }
      // The formatted range has to stay the first child: TextButton judges by it alone whether to
      // show the placeholder, and an empty range hides the reminder mark too.
      return (
        <TextButton placeholder="Select a date" onActivate={() => onEdit(value || '')}>
          {formatDateRange(value, config)}
          <ReminderMark text={reminderTextOf(value, config)} />
        </TextButton>
      );
    case 'time':
      return <span>{formatDateTimeForDisplay(value) || 'Unknown'}</span>;
    case 'people':
    case 'author': {
      // A single value is wrapped and an empty one gives no entries: 'u1' becomes ['u1'], null
      // becomes [].
      const people = Array.isArray(value) ? value : value ? [value] : [];
      // Authors come as ids and are looked up in the host's map; an unknown id, or one with an
      // empty display name, is shown as it is. Entries of a people value pass unchanged, as
      // PersonTags finds their names.
      const nameOf = (person: unknown) =>
        kind === 'people' ? person : props.userInfoMap?.get(String(person))?.displayName || person;
      return people.length > 0 ? (
        <PersonTags people={people.map(nameOf)} />
      ) : (
        <span className={styles.placeholder}>No people</span>
      );
    }
    case 'number':
      // Editing starts from the same text that is displayed, so the field opens with what was
      // pressed.
      return (
        <TextButton placeholder="Add a number" onActivate={() => onEdit(extractTextFromRichText(value))}>
          {extractTextFromRichText(value)}
        </TextButton>
      );
    case 'text':
    case 'url':
    case 'contact':
    case 'id':
    case 'button':
    case 'result':
    case 'links':
      // These kinds share one display: the value as text, which asks for editing when pressed.
      return <PlainText name={name} value={extractTextFromRichText(value)} onEdit={onEdit} />;
  }
}

interface TextButtonProps {
  label?: string;
  placeholder: string;
  onActivate: () => void;
  children?: ReactNode;
}

/** Shows its first child, or the placeholder when that is empty. */
function TextButton({ label, placeholder, onActivate, children }: TextButtonProps) {
  // React passes several children as an array and a single one bare, so both forms are handled.
  // The text '0' counts as filled, but a number 0 would bring up the placeholder.
  const [text] = Array.isArray(children) ? children : [children];
  return (
    <button
      type="button"
      className={cx(styles.text, !text && styles.placeholder)}
      aria-label={label}
      onClick={onActivate}
    >
      {text ? children : placeholder}
    </button>
  );
}

/**
 * Receives text that is already extracted. An empty value still gives something to press, and
 * editing then begins with ''.
 */
function PlainText({ name, value, onEdit }: { name: string; value: string; onEdit: (initial: string) => void }) {
  return (
    <Pressable
      label={`Edit ${name || 'Text'} property: ${value || EMPTY}`}
      className={cx(styles.text, !value && styles.placeholder)}
      onPress={() => onEdit(value)}
    >
      {value ? (
        <LinkifiedText
          value={value}
          linkClassName="notion-property-auto-link"
          onLinkClick={(event, href) => void openLink(href, { event })}
        />
      ) : (
        EMPTY
      )}
    </Pressable>
  );
}

/**
 * The edit function turns the stored value into the text that editing starts with. A URL uses the
 * same conversion as the stored text of its field, so the two agree.
 */
const LINKS = {
  url: { label: 'URL', placeholder: 'Add a URL', Icon: Link2, edit: linkValueToText },
  email: { label: 'Email', placeholder: 'Add an email', Icon: Mail, edit: extractTextFromRichText },
  phone_number: { label: 'Phone', placeholder: 'Add a phone number', Icon: Phone, edit: extractTextFromRichText },
} as const;

interface LinkValueProps {
  type: keyof typeof LINKS;
  name: string;
  value: PropertyValue;
  onEdit: (initial: string) => void;
}

/**
 * Has three outcomes: no text gives a button with the placeholder, text without an address gives
 * plain text, and text with an address gives a link. The last two have the edit button beside
 * them, not inside, because a link may not contain a button.
 */
function LinkValue({ type, name, value, onEdit }: LinkValueProps) {
  const { label, placeholder, Icon, edit } = LINKS[type];
  const editLabel = `Edit ${name || label} property`;
  // Text and address are separate, so a value that yields no address can still be read and
  // corrected.
  const { text, href } = linkOf(type, value);
  if (!text)
    return (
      <TextButton label={`${editLabel}: ${placeholder}`} placeholder={placeholder} onActivate={() => onEdit('')} />
    );
  return (
    <span className={styles.link}>
      {href ? (
        <a
          href={href}
          onClick={(event) => event.stopPropagation()}
          {...(type === 'url' && { target: '_blank', rel: 'noopener noreferrer' })}
        >
          <Icon aria-hidden />
          {text}
        </a>
      ) : (
        <span className="notion-url-link-invalid">{text}</span>
      )}
      <button
        type="button"
        className={styles.editLink}
        aria-label={editLabel}
        title="Edit"
        onClick={() => onEdit(edit(value))}
      >
        <Pencil aria-hidden />
      </button>
    </span>
  );
}
