/*
 * Edits the icon and cover that new screen and audio recording pages start with. The form holds
 * four flat fields, while the editors work on one entry per kind, so toFields and entryOf
 * translate between the two. Each edit travels as a function from the old entry to the new one,
 * which lets a finished upload apply to what the form holds by then. Saving fills in the defaults,
 * shows them in the form and then sends them compared with the stored ones.
 */
import { dequal } from 'dequal';
import { Clapperboard, type LucideIcon, Mic, Monitor } from 'lucide-react';
import { useId, useState } from 'react';
import { useAuth } from '../../core/auth/useAuth';
import { BackendClient } from '../../core/backend/BackendClient';
import { useSettings } from '../../core/settings/SettingsProvider';
import { useSettingsForm } from '../../data/autosave/useSettingsForm';
import { differences } from '../../data/autosave/useUnsavedForm';
import { cx } from '../../kit/cx';
import { FileButton } from '../../kit/FileButton';
import { Input } from '../../kit/Input';
import { SettingsActionButton, SettingsField, SettingsPanel, SettingsSection } from '../../kit/SettingsPanel';
import { errorText } from '../../shared/errorText';
import {
  RECORDING_PAGE_DEFAULTS,
  type RecordingCover,
  type RecordingKind,
  type RecordingPageDefault,
  type RecordingPageDefaults,
  resolveRecordingPageDefaults,
} from '../../shared/recordingPageDefaults';
import { SettingsForm } from '../SettingsForm';
import styles from './RecordingPageDefaultsPanel.module.css';

/**
 * The editors appear in this order. Each kind is also the prefix of its two form fields, such as
 * 'screen' in screenIcon.
 */
const RECORDING_PAGE_KINDS: readonly { kind: RecordingKind; label: string; Icon: LucideIcon }[] = [
  { kind: 'screen', label: 'Screen recordings', Icon: Monitor },
  { kind: 'audio', label: 'Audio recordings', Icon: Mic },
];

/** Each of them is changed by itself, here and on other devices. */
type Fields = Record<`${RecordingKind}Icon`, string> & Record<`${RecordingKind}Cover`, RecordingCover | null>;

const toFields = ({ screen, audio }: RecordingPageDefaults): Fields => ({
  screenIcon: screen.icon,
  screenCover: screen.cover,
  audioIcon: audio.icon,
  audioCover: audio.cover,
});
/**
 * The reverse of toFields for one kind: 'audio' reads audioIcon and audioCover.
 */
const entryOf = (fields: Fields, kind: RecordingKind): RecordingPageDefault => ({
  icon: fields[`${kind}Icon`],
  cover: fields[`${kind}Cover`],
});

/**
 * An edit as a function and not as a finished entry, so it can be applied to a later state than
 * the one on screen when it was made.
 */
type Change = (entry: RecordingPageDefault) => RecordingPageDefault;

/**
 * Sets the cover's address and keeps the icon. The position and zoom of the present cover win over
 * the standard ones: one with position_x 20 keeps 20, while a null cover starts at 50, 50 and zoom
 * 100. Type and value come last, so they replace the old ones. A blank address removes the cover.
 */
const withCover =
  (address: string): Change =>
  ({ icon, cover }) => {
    const value = address.trim();
    return {
      icon,
      cover: value ? { position_x: 50, position_y: 50, zoom: 100, ...cover, type: 'image', value } : null,
    };
  };

/**
 * Stores the file in the user's own folder and returns its public address. It throws on failure,
 * and upload turns that into a message.
 */
async function uploadCover(userId: string, kind: RecordingKind, file: File): Promise<string> {
  // Keeps ASCII letters, digits, underscores, dots and dashes and turns each other character into
  // a dash: 'my photo (1).png' becomes 'my-photo--1-.png'. The substitute name is only for an
  // empty one.
  const name = file.name.replace(/[^\w.-]/g, '-') || 'cover-image';
  // The time in the name gives a second upload of the same file a path of its own, which matters
  // because upsert is off and an existing file is not replaced.
  const path = `${userId}/recording-page-defaults/${kind}-${Date.now()}-${name}`;
  const bucket = BackendClient.storage.from('cover_images');
  const { error } = await bucket.upload(path, file, {
    cacheControl: '3600',
    upsert: false,
    contentType: file.type || 'image/jpeg',
  });
  // The storage call hands back its error in the result, so it has to be thrown here to reach the
  // caller.
  if (error) throw error;
  const { publicUrl } = bucket.getPublicUrl(path).data;
  if (!publicUrl) throw new Error('Unable to create a public cover image URL.');
  return publicUrl;
}

function RecordingDefaultIcon({ icon }: { icon: string }) {
  // An icon is one string that can be either an image address or plain text such as an emoji. Only
  // http and https addresses, in upper or lower case, are drawn as images.
  if (/^https?:\/\//i.test(icon)) return <img className="recording-default-icon-image" src={icon} alt="" />;
  return <span className="recording-default-icon-emoji">{icon}</span>;
}

type KindEditorProps = (typeof RECORDING_PAGE_KINDS)[number] & {
  entry: RecordingPageDefault;
  isUploading: boolean;
  onChange: (change: Change) => void;
  onFile: (file: File) => void;
};

function KindEditor({ kind, label, Icon, entry, isUploading, onChange, onFile }: KindEditorProps) {
  const id = useId();
  // Supplies the placeholders and is what Reset puts in place of the whole entry, icon and cover
  // together.
  const standard = RECORDING_PAGE_DEFAULTS[kind];
  // A cover of another type leaves the address field empty and Clear disabled. For the CSS
  // background, JSON.stringify puts the address in quotes, so a space or bracket in it does not
  // break the url() value.
  const image = entry.cover?.type === 'image' ? entry.cover.value : '';
  return (
    <fieldset className={styles.kind} aria-label={label}>
      <div className={styles.row}>
        <Icon aria-hidden size={16} />
        <strong>{label}</strong>
        <SettingsActionButton onClick={() => onChange(() => standard)}>Reset</SettingsActionButton>
      </div>
      <div
        className={cx(styles.cover, image && 'has-cover')}
        style={image ? { backgroundImage: `url(${JSON.stringify(image)})` } : undefined}
      >
        <RecordingDefaultIcon icon={entry.icon} />
      </div>
      <SettingsField label="Page icon" htmlFor={`${id}-icon`}>
        <Input
          id={`${id}-icon`}
          value={entry.icon}
          placeholder={standard.icon}
          onChange={({ target: { value } }) => onChange((before) => ({ ...before, icon: value }))}
        />
      </SettingsField>
      <SettingsField label="Cover image URL" htmlFor={`${id}-cover`}>
        <div className={styles.row}>
          <Input
            id={`${id}-cover`}
            value={image}
            placeholder={standard.cover?.value}
            onChange={({ target }) => onChange(withCover(target.value))}
          />
          <FileButton accept="image/*" busy={isUploading} onFile={onFile}>
            {isUploading ? 'Uploading' : 'Upload'}
          </FileButton>
          <SettingsActionButton disabled={!image} onClick={() => onChange(withCover(''))}>
            Clear
          </SettingsActionButton>
        </div>
      </SettingsField>
    </fieldset>
  );
}

export function RecordingPageDefaultsPanel() {
  const { user } = useAuth();
  const { settings, updateSettings } = useSettings();
  // The stored defaults with gaps filled in. save compares against these and not against the form.
  const stored = resolveRecordingPageDefaults(settings);
  const form = useSettingsForm('recording-pages', {
    keys: ['recordingPageDefaults'],
    read: (held) => toFields(resolveRecordingPageDefaults(held)),
  });
  const { values, outcome } = form;
  // One flag per kind, so both can upload at the same time. Saving is blocked while either is
  // running, because the new address is not in the form yet.
  const [uploading, setUploading] = useState<Partial<Record<RecordingKind, boolean>>>({});

  // Applies a change to the entry as the form holds it at that moment, and returns only the two
  // fields of this kind, so the other kind is left alone.
  const edit = (kind: RecordingKind, change: Change) =>
    form.edit((before) => {
      const { icon, cover } = change(entryOf(before, kind));
      return { [`${kind}Icon`]: icon, [`${kind}Cover`]: cover };
    });

  const upload = async (kind: RecordingKind, file: File) => {
    // The storage path begins with the user's id, so nothing is uploaded without a user.
    if (!user) return;
    outcome.clear();
    setUploading((before) => ({ ...before, [kind]: true }));
    // The cover as it was when the upload began. It is compared by content afterwards: if it is
    // still the same, the uploaded address goes in, otherwise the newer cover stays. An icon typed
    // meanwhile survives in both cases, since withCover keeps it.
    const { cover } = entryOf(values, kind);
    try {
      const change = withCover(await uploadCover(user.id, kind, file));
      // An address that was typed meanwhile stays.
      edit(kind, (entry) => (dequal(entry.cover, cover) ? change(entry) : entry));
      outcome.succeed('Cover uploaded. Save changes to use it for future recording pages.');
    } catch (error) {
      outcome.fail(`Upload failed: ${errorText(error, 'Unknown error')}`);
    } finally {
      setUploading((before) => ({ ...before, [kind]: false }));
    }
  };

  const save = async () => {
    // A blank icon is saved as the default one, and the field shows that.
    const { screen, audio } = resolveRecordingPageDefaults({
      screen: entryOf(values, 'screen'),
      audio: entryOf(values, 'audio'),
    });
    // Puts the filled-in values into the form before the request, so the fields show the same
    // values that are being saved.
    form.edit(() => toFields({ screen, audio }));
    await updateSettings({
      recordingPageDefaults: {
        screen: differences({ ...screen }, { ...stored.screen }),
        audio: differences({ ...audio }, { ...stored.audio }),
      },
    });
    // Reached only when updateSettings resolves; a rejection leaves save without this message.
    outcome.succeed('Recording page defaults saved.');
  };

  return (
    <SettingsPanel
      className="recording-page-settings"
      icon={<Clapperboard />}
      title="Recording Pages"
      description="Set the default icons and cover images used when new recording pages are created."
    >
      <SettingsForm
        form={form}
        saveLabel="Save Changes"
        isSaveDisabled={uploading.audio || uploading.screen}
        onSave={save}
      >
        <SettingsSection
          title="Default Page Appearance"
          description="Screen and audio recordings can each start with their own visual treatment."
        >
          <div className={cx('recording-defaults-grid', styles.grid)}>
            {RECORDING_PAGE_KINDS.map(({ kind, ...look }) => (
              <KindEditor
                key={kind}
                kind={kind}
                {...look}
                entry={entryOf(values, kind)}
                isUploading={uploading[kind] === true}
                onChange={(change) => edit(kind, change)}
                onFile={(file) => upload(kind, file)}
              />
            ))}
          </div>
        </SettingsSection>
      </SettingsForm>
    </SettingsPanel>
  );
}
