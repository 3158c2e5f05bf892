import { isAuthCallbackSearch } from '../links/deepLinks/nativeUrls';

/** What the address of the sign-in screen asks for. */
export interface SignInQuery {
  isCallback: boolean;
  code: string | null;
  /** Why a provider or a mailed link gave no code. */
  refusal: string | null;
  choosesAccount: boolean;
  reauthenticates: boolean;
  addsAccount: boolean;
  isRecovery: boolean;
  isSignUp: boolean;
  returnTo: string | null;
}

export function readSignInQuery(search: string): SignInQuery {
  const parameters = new URLSearchParams(search);
  const returnTo = parameters.get('returnTo');
  return {
    isCallback: isAuthCallbackSearch(search),
    code: parameters.get('code'),
    refusal: parameters.get('error'),
    choosesAccount: parameters.has('choose_account'),
    reauthenticates: parameters.has('reauth_account'),
    addsAccount: parameters.has('add_account'),
    isRecovery: parameters.get('recovery') === '1',
    isSignUp: returnTo === '/signup' || parameters.has('signup'),
    returnTo,
  };
}
