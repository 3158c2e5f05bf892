/*
 * Renders the card that connects ChatGPT, by a device code or by a browser sign-in that is
 * finished by pasting the callback address. The device sign-in lives in a store made once per
 * mounted card, and its login, connecting flag and status drive what is shown. Both ways and the
 * removal share that status line and one busy flag. Success goes to onConnected: the browser way
 * hands over the stored credential, the device way only a notice.
 */
import { Check, ExternalLink, ShieldCheck } from 'lucide-react';
import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { openExternalUrl } from '../../core/links/openLink';
import { buttonVariants, cx, Input, Text } from '../../kit';
import { SettingsActionButton, SettingsActions, SettingsInfoCard } from '../../kit/SettingsPanel';
import { errorText } from '../../shared/errorText';
import { toSafeHttpUrl } from '../../shared/safeUrl';
import styles from './AISettings.module.css';
import type { CodexDeviceLogin, CredentialOption, ProviderCredential } from './credentialApi';
import { createDeviceSignIn } from './deviceSignIn';
import { DEFAULT_REDIRECT_URI, useBrowserSignIn } from './useBrowserSignIn';

interface ChatGptCardProps {
  option: CredentialOption;
  /**
   * Undefined means not connected. The badge, the texts and the Remove button all follow from it,
   * so the card changes when the parent passes a new value.
   */
  credential: ProviderCredential | undefined;
  /** Why this server offers no sign-in. */
  unavailable: string | null | undefined;
  isRemoving: boolean;
  onRemove: () => void;
  /** The device sign-in keeps calling the first one that it was given. */
  onConnected: (notice: string, stored?: ProviderCredential) => Promise<void>;
}

interface DeviceCodeProps {
  login: CodexDeviceLogin;
  onStatus: (status: string) => void;
  onCancel: () => void;
}

/**
 * Shown as long as the store holds a login. If the server's address is not usable, the code stays
 * visible and the link points to "#"; the click then reports the problem in the card's status
 * line.
 */
function DeviceCode({ login, onStatus, onCancel }: DeviceCodeProps) {
  const address = toSafeHttpUrl(login.verificationUrl);

  // The click goes through openExternalUrl instead of the link's own navigation, so that a failure
  // can be reported.
  const open = async (event: MouseEvent) => {
    // Has to happen before the first await: later the browser would already have followed the
    // link.
    event.preventDefault();
    try {
      // Thrown inside the try, so a missing address takes the same way to the status line as a
      // page that fails to open.
      if (!address) throw new Error('The server gave no web address.');
      await openExternalUrl(address);
    } catch (error) {
      onStatus(`Could not open verification page: ${errorText(error, 'Unknown error')}`);
    }
  };

  return (
    <div className={styles.deviceCode}>
      Your ChatGPT sign-in code
      <output aria-label="ChatGPT sign-in code">{login.userCode}</output>
      <SettingsActions>
        <a className={buttonVariants({ size: 'sm' })} href={address || '#'} rel="noopener noreferrer" onClick={open}>
          Open verification page
          <ExternalLink aria-hidden />
        </a>
        <SettingsActionButton onClick={onCancel}>Cancel sign-in</SettingsActionButton>
      </SettingsActions>
    </div>
  );
}

export function ChatGptCard({ option, credential, unavailable, isRemoving, onRemove, onConnected }: ChatGptCardProps) {
  // The initializer keeps one sign-in for the life of the card. Created directly in the body, each
  // render would get a fresh store and lose the login in progress.
  const [device] = useState(() => createDeviceSignIn(() => onConnected('ChatGPT connection saved.')));
  // This returns close as the cleanup and does not call it now. As device keeps its identity, it
  // runs when the card goes away.
  useEffect(() => device.close, [device]);
  const { login, connecting, status } = useStore(device.store);
  // Writes into the device sign-in's store, so messages from the browser way, the removal and the
  // link share one line. setState merges, which leaves login and connecting as they are.
  const setStatus = (text: string | null) => device.store.setState({ status: text });
  // Passing on the stored credential lets the parent put it straight into its list, without
  // another load.
  const browser = useBrowserSignIn(setStatus, (stored) => onConnected('OpenAI Codex OAuth credential saved.', stored));
  const [callbackUrl, setCallbackUrl] = useState('');
  // A login on display counts as busy even when connecting is false, since its code is still
  // waiting to be used. Cancel sign-in does not use this flag and so stays available.
  const isBusy = isRemoving || connecting || login !== null || browser.isBusy;
  // Shared by the buttons that start or finish a sign-in. Remove takes only the busy part, so an
  // existing connection can still be removed when the server offers no sign-in.
  const startState = { busy: isBusy, disabled: Boolean(unavailable) };
  // Clears the old message first, so that a line about an earlier sign-in does not stay beside a
  // removed connection.
  const remove = () => {
    setStatus(null);
    onRemove();
  };
  // This button is rendered in every state of the card, which makes it a dependable place for the
  // focus.
  const signInButton = useRef<HTMLButtonElement>(null);
  // Cancelling and removing take their own button away, and the focus with it.
  const thenFocusSignIn = (action: () => void) => () => {
    // The action is not awaited: the focus moves at once, whether or not a removal later succeeds.
    action();
    signInButton.current?.focus();
  };

  return (
    <section className={styles.card} aria-label={option.label}>
      <div className={styles.cardTitle}>
        <h4>{option.label}</h4>
        <div className={styles.cardState}>
          <span className={cx(styles.badge, credential && styles.success)}>
            {credential && <Check aria-hidden />}
            {credential ? 'Connected' : 'Not connected'}
          </span>
          <ShieldCheck role="img" aria-label="Stored securely" />
        </div>
      </div>
      <Text type="secondary">{option.description}</Text>
      <SettingsInfoCard>
        <strong>{credential ? 'ChatGPT sign-in is active' : 'Connect ChatGPT to enable Codex'}</strong>
        <p>
          {credential
            ? `Your Codex requests use this ChatGPT connection${credential.accountId ? ` (${credential.accountId})` : ''}. The model list uses the supported Codex catalog and refreshes after connection changes.`
            : 'Sign in using an 8-character code. This connection is separate from your OpenAI API key and is stored securely by TalvoMindra.'}
        </p>
      </SettingsInfoCard>
      {unavailable && <Text type="warning">{unavailable}</Text>}
      {status && <p role="status">{status}</p>}
      {login && <DeviceCode login={login} onStatus={setStatus} onCancel={thenFocusSignIn(device.cancel)} />}
      <details className={styles.fallback}>
        <summary>Browser sign-in compatibility fallback</summary>
        <p>
          Enable device-code sign-in in ChatGPT security settings, or ask your workspace admin to allow it. If codes are
          unavailable, use browser sign-in below.
        </p>
        <form
          className={styles.entry}
          onSubmit={async (event) => {
            event.preventDefault();
            // The address is cleared only after success, so a rejected one can be corrected.
            // Trimming drops blanks and line ends picked up while copying.
            if (await browser.complete(callbackUrl.trim())) setCallbackUrl('');
          }}
        >
          <SettingsActionButton {...startState} onClick={browser.start}>
            Use browser sign-in
          </SettingsActionButton>
          <Input
            aria-label="Callback address"
            autoComplete="off"
            placeholder={`Paste ${DEFAULT_REDIRECT_URI}?code=...&state=...`}
            value={callbackUrl}
            onChange={({ target }) => setCallbackUrl(target.value)}
          />
          <SettingsActionButton type="submit" {...startState} busy={isBusy || !callbackUrl.trim()}>
            Finish
          </SettingsActionButton>
        </form>
      </details>
      <SettingsActions>
        <SettingsActionButton ref={signInButton} tone="primary" {...startState} onClick={device.start}>
          {isBusy ? 'Connecting...' : credential ? 'Reconnect ChatGPT' : 'Sign in with ChatGPT'}
        </SettingsActionButton>
        {credential && (
          <SettingsActionButton tone="danger" busy={isBusy} onClick={thenFocusSignIn(remove)}>
            Remove connection
          </SettingsActionButton>
        )}
      </SettingsActions>
    </section>
  );
}
