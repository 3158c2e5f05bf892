/*
 * Shows the saved accounts as a list of buttons, with an optional alert and the other ways to sign
 * in below it. It keeps no state: accounts, flags and alert come in as props, and each press goes
 * out through a callback, with the account where one is concerned. While the accounts load, a
 * panel takes the place of the list, but the alert and the buttons below it stay.
 */
import { Button } from '../../kit/Button';
import { StatePanel } from '../../kit/States';
import twoLines from '../../kit/twoLines.module.css';
import type { ListedAccount } from '../backend/types';
import styles from './AccountChooser.module.css';
import forms from './forms.module.css';
import { accountName } from './savedAccounts';

interface AccountChooserProps {
  accounts: readonly ListedAccount[];
  isLoading: boolean;
  /**
   * Disables the account buttons and both buttons below them, so that a second press cannot start
   * another sign-in while a redirect is under way.
   */
  isRedirecting: boolean;
  alert: string | null;
  expiredAccountId: string | null;
  onChoose: (account: ListedAccount) => void;
  onSignInAgain: (account: ListedAccount) => void;
  onAddAccount: () => void;
}

export function AccountChooser(props: AccountChooserProps) {
  const { accounts, isLoading, isRedirecting, alert, expiredAccountId } = props;
  // The button for signing in again needs the whole account, to name it and to hand it back, so
  // the id is looked up in the list. With null, or an id that is not listed, `find` gives
  // undefined and the button is left out.
  const expired = accounts.find(({ accountId }) => accountId === expiredAccountId);

  return (
    <>
      <p className={forms.intro}>Choose a saved account or add another one.</p>
      {isLoading ? (
        <StatePanel state="loading" text="Loading saved accounts..." />
      ) : (
        <ul className={styles.accounts}>
          {accounts.map((account) => {
            // The fallback also feeds the badge, which takes the first two characters: an account
            // without a name shows "AC".
            const name = accountName(account) ?? 'Account';
            return (
              <li key={account.accountId}>
                <button
                  type="button"
                  className={styles.account}
                  disabled={isRedirecting}
                  onClick={() => props.onChoose(account)}
                >
                  <span className={styles.badge} aria-hidden>
                    {name.slice(0, 2).toUpperCase()}
                  </span>
                  <span className={twoLines.lines}>
                    <strong>{name}</strong>
                    <span>{account.user.email || 'Saved account'}</span>
                  </span>
                </button>
              </li>
            );
          })}
        </ul>
      )}
      {alert && (
        <p className={forms.alert} role="alert">
          {alert}
        </p>
      )}
      <div className={styles.actions}>
        {expired && (
          <Button disabled={isRedirecting} onClick={() => props.onSignInAgain(expired)}>
            {isRedirecting ? 'Redirecting...' : `Sign in again as ${accountName(expired) ?? 'this account'}`}
          </Button>
        )}
        <Button variant="outline" disabled={isRedirecting} onClick={props.onAddAccount}>
          {isRedirecting ? 'Redirecting...' : 'Add another account'}
        </Button>
      </div>
    </>
  );
}
