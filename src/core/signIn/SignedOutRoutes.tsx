import { Suspense } from 'react';
import { Navigate, Route, Routes, useLocation } from 'react-router';
import { lazyComponent } from '../../kit/lazyComponent';
import { WaitingScreen } from '../app/WaitingScreen';
import { isLogoutOfThisVisit } from '../auth/logoutFlag';
import { WaitingChanges } from '../notices/UnsavedNotice';
import { LoginForm } from './LoginForm';

const DesktopAuthCallbackPage = lazyComponent(() => import('./DesktopAuthCallbackPage'));

/** Everything that can be opened while nobody is signed in; other addresses wait behind the sign-in screen. */
export function SignedOutRoutes() {
  return (
    <Suspense fallback={<WaitingScreen text="Loading..." />}>
      <Routes>
        <Route path="/auth/desktop-callback" element={<DesktopAuthCallbackPage />} />
        <Route path="/login" element={<LoginForm />} />
        <Route path="*" element={<SignInRedirect />} />
      </Routes>
      <WaitingChanges />
    </Suspense>
  );
}

/** The sign-in screen remembers the address it is given, and opens it afterwards. */
function SignInRedirect() {
  const { pathname, search, hash } = useLocation();
  // After a sign-out, do not send the next user to the previous user's page.
  if (isLogoutOfThisVisit()) return <Navigate replace to="/login" />;
  return <Navigate replace to={`/login?${new URLSearchParams({ returnTo: `${pathname}${search}${hash}` })}`} />;
}
