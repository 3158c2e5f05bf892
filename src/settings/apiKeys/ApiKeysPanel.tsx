/*
 * Lets the user create, rename and revoke API keys and shows a new key's full text after its
 * creation. The list lives in the query cache, while the typed names live in one local record.
 * Each of the three operations runs through change, which puts the list from the reply into the
 * cache and reports the result. The callers then tidy their own drafts, and only if change
 * returned a reply.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { KeyRound } from 'lucide-react';
import { type FormEvent, useEffect, useId, useState } from 'react';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { textsOf, useUnsavedForm } from '../../data/autosave/useUnsavedForm';
import { ConfirmDialog } from '../../kit/ConfirmDialog';
import { Input } from '../../kit/Input';
import {
  SettingsActionButton,
  SettingsField,
  SettingsInfoCard,
  SettingsPanel,
  SettingsSection,
} from '../../kit/SettingsPanel';
import { StateLine } from '../../kit/States';
import { UnsavedOffer } from '../../kit/UnsavedOffer';
import { useOutcome } from '../../kit/useOutcome';
import { copyTextToClipboard } from '../../platform/clipboard';
import type { ApiKeyRecord } from '../../shared/apiKeys';
import { errorText } from '../../shared/errorText';
import { ApiKeyRow } from './ApiKeyRow';
import { type ApiKeysReply, createApiKey, listApiKeys, renameApiKey, revokeApiKey } from './apiKeyService';
import styles from './apiKeys.module.css';

const DEFAULT_NAME = 'Production integration';
const COPIED_MS = 1600;
/**
 * Reading, cancelling and writing the list must use this same key, or a reply would not reach the
 * rows on screen.
 */
const queryKey = ['api-keys'];

/** What is being typed: the name of the next key, and the new names of others by their ids. */
type Names = Readonly<Record<string, string>>;
/**
 * The name of the next key shares the record with the drafts of existing keys, under 'next' in
 * place of an id.
 */
const UNTOUCHED: Names = { next: DEFAULT_NAME };
const namesOf = (keys: readonly ApiKeyRecord[] = []): Names =>
  Object.fromEntries(keys.map(({ id, name }) => [id, name]));

/**
 * Shows the full text of a new key with a copy button. The parent also uses that text as the React
 * key, so another new key gets a fresh component whose button says 'Copy' again.
 */
function NewKey({ value, onCopyFailure }: { value: string; onCopyFailure: (text: string) => void }) {
  const [isCopied, setCopied] = useState(false);
  // Turns 'Copied' back into 'Copy' after 1600 ms. A second click during that time does not
  // restart the timer, because isCopied does not change: after a click at 0 and one at 1000, the
  // label still goes back at 1600. The cleanup stops the timer when the component goes away.
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = () =>
    copyTextToClipboard(value).then(
      () => setCopied(true),
      () => onCopyFailure('Could not copy the key. Select it and copy it by hand.'),
    );
  return (
    <div className={styles.created} role="status">
      <strong>Copy this key now</strong>
      <div className={styles.line}>
        <code>{value}</code>
        <SettingsActionButton onClick={copy}>{isCopied ? 'Copied' : 'Copy'}</SettingsActionButton>
      </div>
    </div>
  );
}

export function ApiKeysPanel() {
  const nameId = useId();
  const queries = useQueryClient();
  const list = useQuery({ queryKey, queryFn: async () => (await listApiKeys()).apiKeys, ...READ_ONCE });
  const [names, setNames] = useState(UNTOUCHED);
  // The third argument is what the fields show when nobody has typed: the default name for the
  // next key and the stored name for each listed one. Until the list has loaded it holds only the
  // default.
  const unsaved = useUnsavedForm('api-keys', names, { ...UNTOUCHED, ...namesOf(list.data) });
  const setName = (id: string, name: string) => setNames((typed) => ({ ...typed, [id]: name }));
  const [newKey, setNewKey] = useState<string>();
  const [isCreating, setCreating] = useState(false);
  const [keyToRevoke, setKeyToRevoke] = useState<ApiKeyRecord | null>(null);
  const outcome = useOutcome();

  // Takes a request that has already started, because the caller makes the promise as it passes
  // the argument. A failed request is reported here and becomes null, so callers test the result
  // and need no try of their own.
  const change = async (request: Promise<ApiKeysReply>, done: string): Promise<ApiKeysReply | null> => {
    outcome.clear();
    try {
      const reply = await request;
      // A list that was asked for earlier must not replace this one.
      await queries.cancelQueries({ queryKey });
      // The reply holds the full list after the operation, so it replaces the cached one and no
      // further load is needed.
      queries.setQueryData(queryKey, reply.apiKeys);
      outcome.succeed(done);
      return reply;
    } catch (error) {
      outcome.fail(errorText(error, 'API key request failed'));
      return null;
    }
  };

  const create = async (event: FormEvent) => {
    event.preventDefault();
    setCreating(true);
    const reply = await change(
      createApiKey(names.next ?? ''),
      'API key created. Copy it now; it will not be shown again.',
    );
    // Needs no finally, because change turns a failed request into null.
    setCreating(false);
    // After a failure the typed name stays in the field for another try, and a key created before
    // stays on screen.
    if (!reply) return;
    setNewKey(reply.key);
    setName('next', DEFAULT_NAME);
  };

  // Sends the draft as it is at this moment. Without a draft for this id there is nothing to send.
  const rename = async ({ id }: ApiKeyRecord) => {
    const name = names[id];
    if (name === undefined || !(await change(renameApiKey(id, name), 'API key name updated.'))) return;
    // Drops the draft that was just saved, so the row goes back to the name in the list. If 'CI'
    // was sent and the field says 'CI 2' by the time the reply comes, the newer text is kept as a
    // draft; if it still says 'CI', or is empty, it goes.
    setNames(({ [id]: typed, ...others }) => (typed && typed !== name ? { ...others, [id]: typed } : others));
  };

  const revoke = async () => {
    if (!keyToRevoke) return;
    const { id } = keyToRevoke;
    // Closes the dialog before the request starts, so the result appears on the panel and not
    // behind an open question.
    setKeyToRevoke(null);
    // Its name can no longer be saved, so what was typed there is no unsaved change.
    if (await change(revokeApiKey(id), 'API key revoked.')) setNames(({ [id]: _typed, ...others }) => others);
  };

  const refresh = () => {
    outcome.clear();
    void list.refetch();
  };
  // Hidden while a new attempt is running, so the loading line and the failure line do not show
  // together.
  const loadFailure = list.isError && !list.isFetching && (
    <StateLine state="failed" onRetry={refresh}>
      {errorText(list.error, 'Failed to load API keys')}
    </StateLine>
  );

  return (
    <SettingsPanel
      icon={<KeyRound />}
      title="API Keys"
      description="Create TalvoMindra API keys for external apps that need access to the TalvoDocs API."
      actions={
        <SettingsActionButton busy={list.isFetching} onClick={refresh}>
          Refresh
        </SettingsActionButton>
      }
    >
      <UnsavedOffer form={unsaved} onRestore={(earlier) => setNames({ ...names, ...textsOf(earlier) })} />
      <SettingsSection
        title="Create Key"
        description="API keys are shown once. Store the key in your integration secret manager and send it as a bearer token."
      >
        <form onSubmit={create}>
          <SettingsField label="Key name" htmlFor={nameId}>
            <div className={styles.line}>
              <Input
                id={nameId}
                placeholder={DEFAULT_NAME}
                value={names.next ?? ''}
                onChange={(event) => setName('next', event.target.value)}
              />
              <SettingsActionButton type="submit" tone="primary" busy={isCreating}>
                {isCreating ? 'Creating...' : 'Create API Key'}
              </SettingsActionButton>
            </div>
          </SettingsField>
        </form>
        {newKey && <NewKey key={newKey} value={newKey} onCopyFailure={outcome.fail} />}
        <SettingsInfoCard className={styles.note}>
          <strong>Use your key</strong>
          <p>Send the key in the Authorization header for external API calls.</p>
          <code>Authorization: Bearer $TALVOMINDRA_API_KEY</code>
        </SettingsInfoCard>
        {outcome.line}
      </SettingsSection>
      <SettingsSection
        title="Active And Revoked Keys"
        description="Revoke keys you no longer use. Existing integrations stop working immediately after revocation."
      >
        {list.isFetching && <StateLine state="loading">Loading API keys...</StateLine>}
        {loadFailure}
        {!list.isFetching && list.data?.length === 0 && (
          <SettingsInfoCard className={styles.note}>
            <strong>No API keys yet</strong>
            <p>Create a key to connect external apps to the TalvoMindra API.</p>
          </SettingsInfoCard>
        )}
        <ul className={styles.keys} hidden={list.isFetching}>
          {list.data?.map((key) => (
            <ApiKeyRow
              key={key.id}
              apiKey={key}
              draft={names[key.id]}
              onDraftChange={(name) => setName(key.id, name)}
              onRename={() => rename(key)}
              onRevoke={() => setKeyToRevoke(key)}
            />
          ))}
        </ul>
        <ConfirmDialog
          isOpen={keyToRevoke !== null}
          onClose={() => setKeyToRevoke(null)}
          onConfirm={revoke}
          title="Revoke API key"
          description={`Revoke "${keyToRevoke?.name}"? Existing integrations using this key will stop working immediately.`}
          confirmButtonText="Revoke"
          tone="danger"
        />
      </SettingsSection>
    </SettingsPanel>
  );
}
