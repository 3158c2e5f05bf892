import { type ReactNode, Suspense, useState } from 'react';
import { Navigate, useLocation } from 'react-router';
import { useAuth } from '../../core/auth/useAuth';
import {
  DEFAULT_DESTINATION,
  storePostAuthRedirect,
  takeStoredPostAuthRedirect,
} from '../../core/signIn/postAuthRedirect';
import { LoadingSpinner } from '../../kit/LoadingSpinner';
import { lazyComponent } from '../../kit/lazyComponent';
import { StatePanel } from '../../kit/States';
import { VisuallyHidden } from '../../kit/VisuallyHidden';
import { resolveAdminAccess } from './adminAccess';

const LoginForm = lazyComponent(async () => ({ default: (await import('../../core/signIn/LoginForm')).LoginForm }));

/** For screens that only an owner or an administrator may see. */
export function AdminRouteGuard({ children }: { children: ReactNode }) {
  const access = resolveAdminAccess(useAuth());
  if (access === 'loading') {
    return <StatePanel state="loading" text={<VisuallyHidden>Checking operator access</VisuallyHidden>} />;
  }
  if (access === 'allowed') return children;
  return <Navigate to={access === 'login' ? '/login' : '/dashboard'} replace />;
}

const CALLBACK_KEYS = ['choose_account', 'code', 'state', 'error', 'session_state', 'iss', 'reauth_account'];

function hasAuthCallbackParams(search: string): boolean {
  const query = new URLSearchParams(search);
  return CALLBACK_KEYS.some((key) => query.has(key));
}

/** Redirects to the remembered destination, once, so that the next user is not sent there too. */
function Destination({ search }: { search: string }) {
  const [path] = useState(() => {
    storePostAuthRedirect(new URLSearchParams(search).get('returnTo'));
    return takeStoredPostAuthRedirect() ?? DEFAULT_DESTINATION;
  });
  return <Navigate to={path} replace />;
}

/** `/login` for a signed-in user: completes a provider or email callback, or redirects. */
export function SignedInLoginRoute() {
  const { search } = useLocation();
  if (!hasAuthCallbackParams(search)) return <Destination search={search} />;
  return (
    <Suspense fallback={<LoadingSpinner />}>
      <LoginForm />
    </Suspense>
  );
}
