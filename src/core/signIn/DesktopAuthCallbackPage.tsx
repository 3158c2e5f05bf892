/*
 * Reads the query of the address and goes one of three ways: an error is shown as a canceled
 * sign-in, a query that is no callback gets a hint to start from the app, and a callback is passed
 * on unchanged to the app's own URL scheme. Only the last sets timers: the first opens the app and
 * then starts the second, which asks the tab to close.
 */
import { useEffect, useState } from 'react';
import { useLocation } from 'react-router';
import { buttonVariants } from '../../kit/Button';
import { usePageMetadata } from '../app/pageMetadata';
import { isAuthCallbackSearch } from '../links/deepLinks/nativeUrls';
import styles from './forms.module.css';
import { SignInFrame } from './SignInFrame';

const HAND_OFF_DELAY_MS = 150;
const CLOSE_DELAY_MS = 750;

/** Where a sign-in that the desktop app started ends in the system's browser: it hands the result back to the app. */
export default function DesktopAuthCallbackPage() {
  const { search } = useLocation();
  usePageMetadata({
    title: 'Return to TalvoMindra',
    description: 'Finish opening TalvoMindra after secure sign-in.',
    canonical: `${window.location.origin}${window.location.pathname}`,
  });

  const query = new URLSearchParams(search);
  // A query with `error` is not handed off, whatever `isAuthCallbackSearch` says of it.
  const handsOff = isAuthCallbackSearch(search) && !query.has('error');
  const appAddress = `talvomindra://login${search}`;
  // Holds the address and not a flag, so that a changed query brings back the waiting text until
  // the new address has been tried.
  const [triedAddress, setTriedAddress] = useState<string | null>(null);

  useEffect(() => {
    if (!handsOff) return;
    // Still undefined if the cleanup runs before the app was opened; `clearTimeout` ignores that.
    let closing: ReturnType<typeof setTimeout> | undefined;
    const opening = setTimeout(() => {
      window.location.href = appAddress;
      setTriedAddress(appAddress);
      // Browsers may refuse to close a tab that no script opened, so the page must still make
      // sense afterwards.
      closing = setTimeout(() => window.close(), CLOSE_DELAY_MS);
    }, HAND_OFF_DELAY_MS);
    return () => {
      clearTimeout(opening);
      clearTimeout(closing);
    };
  }, [handsOff, appAddress]);

  // Has to come before the next check: `handsOff` is false for an error too, and the person would
  // get the wrong text.
  if (query.has('error')) {
    return (
      <SignInFrame heading="Sign-in canceled" isStatus>
        <p className={styles.intro}>
          {query.get('error_description') || 'Google sign-in did not finish. Return to TalvoMindra and try again.'}
        </p>
        <p className={styles.note}>You can close this browser tab.</p>
      </SignInFrame>
    );
  }
  if (!handsOff) {
    return (
      <SignInFrame heading="Return to TalvoMindra" isStatus>
        <p className={styles.intro}>
          This page is used after desktop sign-in. Start sign-in from the TalvoMindra app instead.
        </p>
      </SignInFrame>
    );
  }
  return (
    <SignInFrame heading="Opening TalvoMindra" isStatus>
      <p className={styles.intro}>
        {triedAddress === appAddress
          ? 'If the app did not come to the front, use the button below.'
          : 'Finishing secure sign-in and returning you to the desktop app...'}
      </p>
      <div className={styles.further}>
        <a className={buttonVariants()} href={appAddress}>
          Open TalvoMindra
        </a>
      </div>
      <p className={styles.note}>You can close this browser tab once the app opens.</p>
    </SignInFrame>
  );
}
