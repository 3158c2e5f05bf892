/*
 * Shows a card for each provider credential option and saves, replaces or removes what is stored.
 * One query holds the server's list, and each card gets its entry from there. A change runs from
 * the card through useCredentialChanges to the request and, on success, to onChanged, which
 * updates the cached list, announces the change and shows a notice. ChatGPT has a card of its own,
 * whose sign-ins report through the same onChanged.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useRef, useState } from 'react';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { useNotification } from '../../core/notices/NotificationProvider';
import { Input, isTouchFirst, Text } from '../../kit';
import { SettingsActionButton } from '../../kit/SettingsPanel';
import { StateLine } from '../../kit/States';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { announceCredentialChange } from '../models/modelCatalog';
import styles from './AISettings.module.css';
import { ChatGptCard } from './ChatGptCard';
import {
  CHATGPT,
  type CredentialList,
  type CredentialOption,
  deleteProviderCredential,
  loadProviderCredentials,
  PROVIDER_CREDENTIAL_OPTIONS,
  type ProviderCredential,
  saveProviderCredential,
} from './credentialApi';

/**
 * The query and the cache calls in onChanged must use this same key; otherwise a change would miss
 * the list on the screen.
 */
const queryKey = ['providerCredentials'];

interface CredentialChange {
  /**
   * The option's id, which is compared with the provider of the listed credentials.
   */
  provider: string;
  /** What the server now holds; null when it was removed. Left out, the list is loaded again. */
  stored?: ProviderCredential | null;
  title: string;
  message: string;
}

interface CardProps {
  option: CredentialOption;
  /**
   * Undefined while the list is loading as well as when nothing is configured, so a card can be
   * shown before the list has come.
   */
  credential: ProviderCredential | undefined;
  onChanged: (change: CredentialChange) => Promise<void>;
}

/** Saving and removing one provider's credential. Each resolves to whether it worked. */
function useCredentialChanges({ option, onChanged }: CardProps) {
  const { showNotification } = useNotification();
  // Holds which action is running, not just that one is: both buttons are held back, but only a
  // save changes the label to "Saving...".
  const [busy, setBusy] = useState<'save' | 'remove' | null>(null);

  // The common path of both actions. The request is already running when it is passed in. Errors
  // are logged and shown here, so callers only look at the boolean and need no catch.
  async function change(
    verb: 'save' | 'remove',
    request: Promise<ProviderCredential | null>,
    title: string,
    outcome: string,
  ) {
    setBusy(verb);
    try {
      const stored = await request;
      // Awaited, so that the card stays busy until the list has been brought up to date. A removal
      // passes null as stored, which is different from leaving it out.
      await onChanged({ provider: option.id, stored, title, message: `${option.label} credential ${outcome}.` });
      return true;
    } catch (error) {
      logger.error(`Failed to ${verb} API key:`, error);
      const message = `Failed to ${verb} ${option.label}: ${errorText(error, 'Unknown error')}`;
      showNotification({ title: 'Error', message });
      return false;
    } finally {
      // Runs after success and failure alike, so the card cannot stay busy.
      setBusy(null);
    }
  }

  return {
    busy,
    save: (key: string) => change('save', saveProviderCredential(option, key), 'Saved', 'updated'),
    // Whatever the deletion resolves to is turned into null, the sign for "removed". An undefined
    // result would make onChanged load the whole list again.
    remove: () =>
      change(
        'remove',
        deleteProviderCredential(option.id).then(() => null),
        'Removed',
        'removed',
      ),
  };
}

/**
 * The field holds only a newly typed key. The saved one appears at most in its masked form, and
 * saving a new value replaces it.
 */
function ApiKeyCard(props: CardProps) {
  const { option, credential } = props;
  const { busy, save, remove } = useCredentialChanges(props);
  const [entry, setEntry] = useState('');
  const field = useRef<HTMLInputElement>(null);
  // The button goes with the key, and would take the focus along.
  const removeKey = async () => {
    // After a failed removal the button is still there and keeps the focus. On touch devices,
    // focusing the field would bring up the on-screen keyboard unasked.
    if ((await remove()) && !isTouchFirst()) field.current?.focus();
  };
  return (
    <section className={styles.card} aria-label={option.label}>
      <div>
        <h4>{option.label}</h4>
        <Text type="secondary">{option.description}</Text>
      </div>
      {credential && (
        <Text type="secondary">
          Saved{credential.masked ? ` (${credential.masked})` : ''}. Add a new value to replace it.
        </Text>
      )}
      <form
        className={styles.entry}
        onSubmit={async (event) => {
          event.preventDefault();
          // A failed save leaves the key in the field for another try. The button is held back for
          // an entry of blanks only, which trims to nothing.
          if (await save(entry.trim())) setEntry('');
        }}
      >
        <Input
          ref={field}
          type="password"
          // With "off", browsers still fill in the account's password.
          autoComplete="new-password"
          aria-label={`Enter ${option.label}`}
          placeholder={`Enter ${option.label}`}
          value={entry}
          onChange={({ target }) => setEntry(target.value)}
        />
        <SettingsActionButton type="submit" busy={busy !== null || !entry.trim()}>
          {busy === 'save' ? 'Saving...' : credential ? 'Replace' : 'Save'}
        </SettingsActionButton>
        {credential && (
          <SettingsActionButton tone="danger" busy={busy !== null} onClick={removeKey}>
            Remove
          </SettingsActionButton>
        )}
      </form>
    </section>
  );
}

/**
 * Fits ChatGptCard to the common change handling. The hook's save is not used, as a sign-in does
 * the storing; its device form reports no credential, so stored is undefined and the list is
 * loaded again.
 */
function SignInCard({ unavailable, ...props }: CardProps & { unavailable: string | null | undefined }) {
  const { busy, remove } = useCredentialChanges(props);
  return (
    <ChatGptCard
      option={props.option}
      credential={props.credential}
      unavailable={unavailable}
      isRemoving={busy !== null}
      onRemove={remove}
      onConnected={(message, stored) => props.onChanged({ provider: CHATGPT, stored, title: 'Connected', message })}
    />
  );
}

export function ProviderCredentials() {
  const { showNotification } = useNotification();
  const queries = useQueryClient();
  const { data, error, isFetching, refetch } = useQuery({ ...READ_ONCE, queryKey, queryFn: loadProviderCredentials });

  useEffect(() => {
    // The notice is tied to the error object, so other renders do not repeat it. The line with the
    // retry stays below for as long as the error does.
    if (error) showNotification({ title: 'Could not load provider credentials', message: errorText(error, '') });
  }, [error, showNotification]);

  // Keeps its identity between renders, which matters because the device sign-in holds on to the
  // first callback it got.
  const onChanged = useCallback<CardProps['onChanged']>(
    async ({ provider, stored, title, message }) => {
      // Read from the cache at this moment, not from the rendered data, so that two changes
      // finishing close together both build on the latest list.
      const list = queries.getQueryData<CredentialList>(queryKey);
      // Null passes this test and removes the entry; undefined means that the new state is not
      // known. Without a cached list there is nothing to amend, so that case loads too.
      if (list && stored !== undefined) {
        // With A and B listed, a new B gives A and the new B, while null for B leaves A. Taking
        // the old entry out first prevents duplicates.
        const others = list.credentials?.filter((other) => other.provider !== provider) ?? [];
        queries.setQueryData(queryKey, { ...list, credentials: stored ? [...others, stored] : others });
      } else {
        // A load that is still running may have been answered before this change.
        await queries.cancelQueries({ queryKey });
        await queries.refetchQueries({ queryKey });
      }
      // Comes after the list is settled. Mounted useModelOptions hooks react to a credential
      // change by loading their models again, past the cache.
      announceCredentialChange(provider);
      showNotification({ type: 'success', title, message });
    },
    [queries, showNotification],
  );

  return (
    <div className={styles.cards}>
      {isFetching && <StateLine state="loading">Loading saved provider credentials...</StateLine>}
      {error && !isFetching && (
        <StateLine state="failed" onRetry={refetch}>
          Could not load your saved provider credentials.
        </StateLine>
      )}
      {PROVIDER_CREDENTIAL_OPTIONS.map((option) => {
        // If a provider is listed more than once, the last configured entry counts. An
        // unconfigured one after it is passed over.
        const credential = data?.credentials?.findLast(
          ({ provider, configured }) => provider === option.id && configured,
        );
        const card = { option, credential, onChanged };
        return option.id === CHATGPT ? (
          <SignInCard key={option.id} {...card} unavailable={data?.chatGptUnavailable} />
        ) : (
          <ApiKeyCard key={option.id} {...card} />
        );
      })}
    </div>
  );
}
