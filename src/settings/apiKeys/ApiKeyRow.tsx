/*
 * Draws one API key as a list row with an editable name, its shortened value and its times. The
 * row keeps no state: the draft comes from the parent, and typing, saving and revoking go back to
 * it through callbacks.
 */
import type { FormEvent } from 'react';
import { cx } from '../../kit/cx';
import { Input } from '../../kit/Input';
import { SettingsActionButton } from '../../kit/SettingsPanel';
import type { ApiKeyRecord } from '../../shared/apiKeys';
import styles from './apiKeys.module.css';

const TIME_FORMAT = { month: 'short', day: 'numeric', year: 'numeric', hour: 'numeric', minute: '2-digit' } as const;

/**
 * Null gives 'Never'. Text that does not parse as a date is shown as it came, in place of 'Invalid
 * Date'. The undefined locale means the user's own.
 */
function formatApiKeyTime(value: string | null): string {
  if (!value) return 'Never';
  const time = new Date(value);
  return Number.isNaN(time.getTime()) ? value : time.toLocaleString(undefined, TIME_FORMAT);
}

interface ApiKeyRowProps {
  apiKey: ApiKeyRecord;
  /** The name that is being typed; undefined when it is not being changed. */
  draft: string | undefined;
  onDraftChange: (name: string) => void;
  onRename: () => void;
  onRevoke: () => void;
}

export function ApiKeyRow({ apiKey, draft, onDraftChange, onRename, onRevoke }: ApiKeyRowProps) {
  const isRevoked = apiKey.status === 'revoked';
  // A revoked key shows its stored name, whatever draft exists. An empty draft counts as typed:
  // with the stored name 'CI' and the draft '', the field is empty and Save appears.
  const name = isRevoked ? apiKey.name : (draft ?? apiKey.name);

  const rename = (event: FormEvent) => {
    event.preventDefault();
    // A submit can also come from the Enter key while no Save button is shown, so an unchanged
    // name is stopped here.
    if (name !== apiKey.name) onRename();
  };

  return (
    <li className={cx(styles.key, isRevoked && 'is-revoked')}>
      <form className={styles.line} onSubmit={rename}>
        <Input
          aria-label={`Name for ${apiKey.name}`}
          value={name}
          disabled={isRevoked}
          onChange={(event) => onDraftChange(event.target.value)}
        />
        {name !== apiKey.name && <SettingsActionButton type="submit">Save</SettingsActionButton>}
        {!isRevoked && (
          <SettingsActionButton tone="danger" onClick={onRevoke}>
            Revoke
          </SettingsActionButton>
        )}
      </form>
      <p className={styles.facts}>
        <code>
          {apiKey.prefix}...{apiKey.lastFour}
        </code>
        <span>Created {formatApiKeyTime(apiKey.createdAt)}</span>
        <span>Last used {formatApiKeyTime(apiKey.lastUsedAt)}</span>
        {isRevoked && <span>Revoked {formatApiKeyTime(apiKey.revokedAt)}</span>}
      </p>
    </li>
  );
}
