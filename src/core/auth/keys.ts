/*
 * Builds the storage names that the sign-in code shares; three of them depend on the backend's
 * host, the others are fixed.
 */
import { config } from '../config';

/**
 * The first label of the host name: "demo" leads to talvomindra-demo-auth-token, an unparsable URL
 * to talvomindra-backend-auth-token.
 */
const host = URL.canParse(config.backendUrl) ? new URL(config.backendUrl).hostname.split('.')[0] : 'backend';

/** Where the session lies in local storage; with "-code-verifier" and "-user" beside it. */
export const AUTH_TOKEN_KEY = `talvomindra-${host}-auth-token`;
export const CODE_VERIFIER_KEY = `${AUTH_TOKEN_KEY}-code-verifier`;
export const AUTH_USER_KEY = `${AUTH_TOKEN_KEY}-user`;

export const REMEMBERED_ACCOUNTS_KEY = 'talvomindra.backend.accounts';
export const PENDING_ADD_ACCOUNT_KEY = 'talvomindra.backend.pendingAddAccount';
export const PENDING_REAUTH_KEY = 'talvomindra.backend.pendingReauth';
export const LAST_ACCOUNT_AUTH_ATTEMPT_KEY = 'talvomindra.backend.lastAccountAuthAttempt';
