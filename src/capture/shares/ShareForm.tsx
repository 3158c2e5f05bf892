import { Link } from 'lucide-react';
import { type FormEvent, useId, useMemo, useState } from 'react';
import { AccountSwitcherCard, useRememberedAccounts } from '../../core/auth/AccountSwitcherCard';
import type { AuthUser } from '../../core/backend/types';
import type { TextNotice } from '../../core/notices/NotificationProvider';
import type { SharePayload } from '../../core/shares/shareTypes';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { DialogFooter } from '../../kit/Dialog';
import { Input } from '../../kit/Input';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import capture from '../capture.module.css';
import { DestinationPicker } from './DestinationPicker';
import styles from './ShareSaveDialog.module.css';
import type { ShareActions } from './shareActions';
import { getShareTitle, summarizeSharePayload } from './shareSummary';
import { useShareChoice } from './useShareChoice';

const SAVE_LABELS = { new_page: 'Save', append_to_page: 'Append', database_row: 'Create row' };

const logAccountsFailure = ({ message }: TextNotice) =>
  logger.warn('[ProtectedRoutes] Failed to load native share accounts:', message);

function Summary({ share }: { share: SharePayload }) {
  const { label, Icon, preview, url, fileNames, inlineImageSrc } = useMemo(() => summarizeSharePayload(share), [share]);
  return (
    <div className={cx(capture.card, styles.summary)}>
      {inlineImageSrc ? <img src={inlineImageSrc} alt="" /> : <Icon aria-hidden size={24} />}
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
            <span key={name} className={capture.badge}>
              {name}
            </span>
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
  actions: ShareActions;
  onClose: () => void;
}

export function ShareForm({ share, user, pages, isSaving, error, actions, onClose }: ShareFormProps) {
  const choice = useShareChoice(share, user.id, pages);
  const accounts = useRememberedAccounts(true, logAccountsFailure);
  const [title, setTitle] = useState(() => getShareTitle(share));
  const [isSwitching, setSwitching] = useState(false);
  const nameId = useId();
  const { destination, mode, isChecking, isPickerOpen } = choice;
  const isBusy = isSaving || isChecking || isSwitching;
  const idleLabel = isPickerOpen ? SAVE_LABELS[mode] : `Save to ${destination.title}`;
  const problem = choice.problem ?? error;

  const confirmShareSave = async (event: FormEvent) => {
    event.preventDefault();
    if (await choice.confirm())
      await actions.handleNativeShareSave(destination, { title: title.trim() || getShareTitle(share), mode });
  };
  const switchAccount = (accountId: string, email: string | undefined) => {
    setSwitching(true);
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
        <DestinationPicker choice={choice} disabled={isBusy} />
      ) : (
        <div className={cx(capture.card, styles.location)}>
          <div>
            <p className={capture.muted}>Save location</p>
            <strong>{destination.title}</strong>{' '}
            <span className={capture.badge}>{destination.id === choice.defaultId ? 'Default' : 'Recent'}</span>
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
