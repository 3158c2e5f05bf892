/*
 * Signs in to ChatGPT through a browser window and ends in one of two ways. In web mode the popup
 * posts a message, which is accepted only from that window and the expected origin. Otherwise the
 * user pastes the address where the browser landed, and complete sends it with the redirect
 * address remembered from start. Both ways then call onConnected, and errors thrown in start or
 * complete become a notification instead of reaching the caller.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useNotification } from '../../core/notices/NotificationProvider';
import { errorText } from '../../shared/errorText';
import { asRecord } from '../../shared/json';
import { toSafeHttpUrl } from '../../shared/safeUrl';
import { completeCodexOAuth, type ProviderCredential, startCodexOAuth } from './credentialApi';

export const DEFAULT_REDIRECT_URI = 'http://localhost:1455/auth/callback';
const COMPLETE_MESSAGE = 'talvomindra:openai-codex-oauth:complete';

/** ChatGPT sign-in in a popup, finished by a message from it or by pasting the address where it landed. */
export function useBrowserSignIn(
  setStatus: (status: string | null) => void,
  onConnected: (stored?: ProviderCredential) => Promise<void>,
) {
  const { showNotification } = useNotification();
  const [isBusy, setBusy] = useState(false);
  const [redirectUri, setRedirectUri] = useState(DEFAULT_REDIRECT_URI);
  // Set only while a popup in web mode is open to report back; null turns the message listener
  // into a no-op.
  const [awaited, setAwaited] = useState<{ popup: Window; origin: string } | null>(null);

  // An effect event reads the latest awaited and callbacks, so the listener below can be
  // registered once and still compare with the current popup.
  const onMessage = useEffectEvent(async ({ data, source, origin }: MessageEvent) => {
    // With nothing awaited, the source is compared with undefined. A message's source is an object
    // or null, so the function returns before it would read the origin of null.
    if (asRecord(data).type !== COMPLETE_MESSAGE || source !== awaited?.popup || origin !== awaited.origin) return;
    setAwaited(null);
    setStatus('OpenAI connected. Refreshing credentials...');
    await onConnected();
    setStatus(null);
  });
  useEffect(() => {
    const listener = (event: MessageEvent) => void onMessage(event);
    window.addEventListener('message', listener);
    return () => window.removeEventListener('message', listener);
  }, []);

  /** Resolves to whether the step worked. */
  async function attempt(step: () => Promise<void>): Promise<boolean> {
    setBusy(true);
    try {
      await step();
      return true;
    } catch (error) {
      showNotification({ title: 'OpenAI connection failed', message: errorText(error, 'Please try again.') });
      return false;
    } finally {
      setBusy(false);
    }
  }

  return {
    isBusy,

    start: () =>
      attempt(async () => {
        setStatus(null);
        const reply = await startCodexOAuth();
        const address = toSafeHttpUrl(reply.authorizationUrl);
        // Caught by attempt, which shows this text to the user.
        if (!address) throw new Error('The server gave no sign-in address.');
        const redirect = reply.redirectUri ?? DEFAULT_REDIRECT_URI;
        setRedirectUri(redirect);
        const popup = window.open(address, 'talvomindra-openai-codex-oauth', 'popup,width=720,height=780');
        // A blocked popup gives null. The whole page then goes to the sign-in address, so no
        // status or awaited window is needed.
        if (!popup) return window.location.assign(address);
        setStatus('Complete OpenAI sign-in. If the browser lands on a localhost page, paste that full URL below.');
        // The message is expected from the origin of the redirect address, not from the sign-in
        // page that the popup opens first.
        setAwaited(reply.redirectMode === 'web' ? { popup, origin: new URL(redirect).origin } : null);
      }),

    complete: (callbackUrl: string) =>
      attempt(async () => {
        // The credential in the reply is handed on, whereas the message from a popup brings none
        // and onConnected is called without it.
        const stored = await completeCodexOAuth({ callbackUrl, redirectUri });
        setAwaited(null);
        setStatus(null);
        await onConnected(stored);
      }),
  };
}
