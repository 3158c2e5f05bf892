/*
 * Renders the form that saves a share: the account, a summary of the content, a name, and the
 * place to save to. The place and mode come from a shared choice object, shown either as one line
 * or as the full picker. Submitting first asks that object to confirm the place and then passes
 * place, name and mode to the save action. Saving state and save errors come in from the parent,
 * while the name and the account switch are tracked here.
 */
import { Link } from 'lucide-react';
import { type FormEvent, useEffect, useId, useMemo, useState } from 'react';
import { AccountSwitcherCard, useRememberedAccounts } from '../../core/auth/AccountSwitcherCard';
import type { AuthUser } from '../../core/backend/types';
import type { TextNotice } from '../../core/notices/NotificationProvider';
import { sharedFilesOf } from '../../core/shares/pendingShare';
import { sharedBytes } from '../../core/shares/sharedBytes';
import type { SharePayload } from '../../core/shares/shareTypes';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { DialogFooter } from '../../kit/Dialog';
import { Input } from '../../kit/Input';
import { StateLine } from '../../kit/States';
import { StatusBadge } from '../../kit/StatusBadge';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import capture from '../capture.module.css';
import { DestinationPicker } from './DestinationPicker';
import styles from './ShareSaveDialog.module.css';
import type { ShareActions } from './shareActions';
import { getShareTitle, isImageType, mimeTypeOf, summarizeSharePayload } from './shareSummary';
import { useShareChoice } from './useShareChoice';

/**
 * Used while the picker is open, when the place is already visible in the list; the key is the
 * save mode.
 */
const SAVE_LABELS = { new_page: 'Save', append_to_page: 'Append', database_row: 'Create row' };

/**
 * A failure to load the remembered accounts is logged and not shown, because the share can still
 * be saved with the current one.
 */
const logAccountsFailure = ({ message }: TextNotice) =>
  logger.warn('[ProtectedRoutes] Failed to load native share accounts:', message);

/** The first image of a share that has come back from storage, where large files are kept apart. */
function useStoredImage(share: SharePayload): string | null {
  const [source, setSource] = useState<string | null>(null);
  // A file needs both stored data and an image type, so a stored PDF ahead of a stored photo is
  // passed over.
  const file = sharedFilesOf(share).find((one) => one.storedData && isImageType(mimeTypeOf(one, share)));
  // Two plain strings serve as the effect's dependencies. A render that yields a new file object
  // with the same key and type therefore does not read the bytes again.
  const [key, type] = [file?.storedData?.key, file && mimeTypeOf(file, share)];
  useEffect(() => {
    if (!key) return;
    // The stored text is base64 and becomes a data URL. If the read fails or returns something
    // other than a string, the source is not set by it.
    sharedBytes.read(key).then(
      (base64) => typeof base64 === 'string' && setSource(`data:${type};base64,${base64}`),
      (error: unknown) => logger.warn('A shared image could not be read:', error),
    );
  }, [key, type]);
  return source;
}

function Summary({ share }: { share: SharePayload }) {
  const { label, Icon, preview, url, fileNames, inlineImageSrc } = useMemo(() => summarizeSharePayload(share), [share]);
  // The stored image wins over the inline one. Until it has been read, or when there is none, the
  // inline image is shown, and failing that the icon.
  const image = useStoredImage(share) ?? inlineImageSrc;
  return (
    <div className={cx(capture.card, styles.summary)}>
      {image ? <img src={image} alt="" /> : <Icon aria-hidden size={24} />}
      <div>
        <strong>{label}</strong>
        <p className={styles.preview}>{preview}</p>
        {url && (
          <p className={cx(styles.oneLine, capture.muted)}>
            <Link aria-hidden size={12} /> {url}
          </p>
        )}
        <div className={capture.row}>
          {[...new Set(fileNames)].map((name) => (
            <StatusBadge key={name}>{name}</StatusBadge>
          ))}
        </div>
      </div>
    </div>
  );
}

interface ShareFormProps {
  share: SharePayload;
  user: AuthUser;
  pages: readonly PageRecord[];
  isSaving: boolean;
  error: string | null;
  /**
   * Carries the work that reaches beyond the form: saving the share, and switching or adding an
   * account.
   */
  actions: ShareActions;
  onClose: () => void;
}

export function ShareForm({ share, user, pages, isSaving, error, actions, onClose }: ShareFormProps) {
  const choice = useShareChoice(share, user.id, pages);
  const accounts = useRememberedAccounts(true, logAccountsFailure);
  // Computed at mount, so later renders keep what the user has typed.
  const [title, setTitle] = useState(() => getShareTitle(share));
  const [isSwitching, setSwitching] = useState(false);
  const nameId = useId();
  const { destination, mode, isChecking, isPickerOpen } = choice;
  // Locks the name, the account card and the place during a save, a check or a switch. Cancel is
  // blocked by a save alone, so the user can still leave during the other two.
  const isBusy = isSaving || isChecking || isSwitching;
  // With the picker closed the button names the place, as in "Save to Tasks"; with it open the
  // button names the action, such as "Append".
  const idleLabel = isPickerOpen ? SAVE_LABELS[mode] : `Save to ${destination.title}`;
  // A problem with the chosen place hides the error passed in by the parent until it is gone.
  const problem = choice.problem ?? error;

  const confirmShareSave = async (event: FormEvent) => {
    event.preventDefault();
    // When the place is not confirmed, nothing is saved and the form stays as it is.
    if (!(await choice.confirm())) return;
    // A name of nothing but spaces trims to an empty string, so the title derived from the share
    // is used instead.
    await actions.handleNativeShareSave(destination, { title: title.trim() || getShareTitle(share), mode });
    // The form is only still there when the save has failed, which may call for another place.
    choice.openPicker();
  };
  const switchAccount = (accountId: string, email: string | undefined) => {
    setSwitching(true);
    // The flag is cleared on failure too, or the form would stay locked. A rejection still reaches
    // the account card through the returned promise.
    return actions.switchShareAccount(accountId, email).finally(() => setSwitching(false));
  };

  return (
    <form className={capture.stack} onSubmit={confirmShareSave}>
      <AccountSwitcherCard
        user={user}
        accounts={accounts}
        isSwitchingAccount={isSwitching}
        disabled={isBusy}
        triggerAriaLabelPrefix="Save as"
        onSwitchAccount={switchAccount}
        onAddAccount={actions.addShareAccount}
      />
      <Summary share={share} />
      <div>
        <label htmlFor={nameId}>Page name</label>
        <Input id={nameId} value={title} disabled={isBusy} onChange={({ target }) => setTitle(target.value)} />
      </div>
      {isPickerOpen ? (
        <DestinationPicker choice={choice} disabled={isBusy} isSwitchingAccount={isSwitching} />
      ) : (
        <div className={cx(capture.card, styles.location)}>
          <div>
            <p className={capture.muted}>Save location</p>
            <strong>{destination.title}</strong>{' '}
            <StatusBadge>{destination.id === choice.defaultId ? 'Default' : 'Recent'}</StatusBadge>
            {isSwitching && <StateLine state="loading">Refreshing locations...</StateLine>}
          </div>
          <Button variant="outline" size="sm" disabled={isBusy} onClick={choice.openPicker}>
            Change location
          </Button>
        </div>
      )}
      {choice.isUnavailable && (
        <p role="status" className={capture.muted}>
          {choice.isLoading
            ? 'Checking the previous destination...'
            : 'The previous destination is unavailable. Reconnect or choose another destination to continue.'}
        </p>
      )}
      {problem && (
        <p role="alert" className={capture.error}>
          {problem}
        </p>
      )}
      <DialogFooter>
        <Button variant="outline" disabled={isSaving} onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" className={styles.save} disabled={isBusy || choice.isUnavailable}>
          <span className={styles.oneLine}>
            {isSaving ? 'Saving...' : isChecking ? 'Checking location...' : idleLabel}
          </span>
        </Button>
      </DialogFooter>
    </form>
  );
}
