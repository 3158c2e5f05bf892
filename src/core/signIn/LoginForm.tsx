import { useEffect, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { useStore } from 'zustand';
import { useAuth } from '../auth/useAuth';
import { runLoginCallbackFlow } from './loginCallbackFlow';
import { DEFAULT_DESTINATION, takeStoredPostAuthRedirect } from './postAuthRedirect';
import { SignInScreen } from './SignInScreen';
import { createSignInFlow } from './signInFlow';
import { createSignInServices } from './signInServices';

const WORKSPACE_TIMEOUT_MS = 12_000;

/** The screen at `/login`. */
export function LoginForm() {
  const auth = useAuth();
  const { search } = useLocation();
  const navigate = useNavigate();
  const [flow] = useState(() =>
    createSignInFlow(createSignInServices({ accounts: auth, navigate: (path) => navigate(path, { replace: true }) })),
  );

  // The address tells what to do; a shell may bring a new one without the router's help.
  const [nativeRoutes, setNativeRoutes] = useState(0);
  useEffect(() => {
    const onRoute = () => setNativeRoutes((count) => count + 1);
    window.addEventListener('talvoMindraNativeRoute', onRoute);
    return () => window.removeEventListener('talvoMindraNativeRoute', onRoute);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new address is the reason to start over
  useEffect(() => {
    runLoginCallbackFlow(flow);
    return flow.stop;
  }, [flow, search, nativeRoutes]);

  // Signed in: the workspace opens as soon as the rest of the application knows the user.
  const isSignedIn = useStore(flow.store, ({ phase }) => phase === 'signedIn');
  const isKnown = auth.user !== null;
  useEffect(() => {
    if (!isSignedIn) return;
    if (isKnown) {
      navigate(takeStoredPostAuthRedirect() ?? DEFAULT_DESTINATION, { replace: true });
      return;
    }
    const timer = setTimeout(
      () => flow.fail(null, 'Unable to open your workspace. Please try again.'),
      WORKSPACE_TIMEOUT_MS,
    );
    return () => clearTimeout(timer);
  }, [flow, isSignedIn, isKnown, navigate]);

  return <SignInScreen flow={flow} />;
}
