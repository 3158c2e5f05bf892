import { escapeRegExp } from '../../shared/escape';
import { config } from '../config';

export const MIN_PASSWORD_LENGTH = 12;
export const SECURE_SIGN_IN_FAILED_MESSAGE = 'Unable to complete secure sign-in. Please try again.';
export const START_FAILED_MESSAGE = 'Unable to start secure sign-in.';
export const RESET_LINK_INVALID_MESSAGE =
  'This password-reset link is invalid or has expired. Request a new link to continue.';
export const RESET_LINK_ELSEWHERE_MESSAGE =
  'This password-reset link does not work in this browser. If another one asked for it, open it there. Otherwise request a new one.';
export const SIGN_UP_CLOSED_MESSAGE = 'This server does not take new accounts. Ask the person who runs it.';
export const ACCOUNT_EXISTS_MESSAGE = 'An account with this email already exists. Sign in instead.';

export function passwordLengthMessage(): string {
  return `Password must be at least ${MIN_PASSWORD_LENGTH} characters.`;
}

/** The text speaks of a sign-in flow that broke half-way, which says nothing to a person. */
export function isAuthFlowStateError(text: string): boolean {
  return /pkce|code verifier|invalid flow state/i.test(text);
}

function field(error: unknown, ...names: string[]): unknown {
  if (typeof error !== 'object' || error === null) return undefined;
  return names.map((name) => Object.entries(error).find(([key]) => key === name)?.[1]).find(Boolean);
}

function textOf(error: unknown): string {
  if (error instanceof Error) return error.message;
  return String(field(error, 'message') ?? (typeof error === 'object' ? '' : (error ?? '')));
}

/** What a person may read of a sign-in error: no broken-flow or programming texts, no name of the service behind. */
export function sanitizeAuthError(error: unknown, backendName = config.backendProductName): string {
  const text = textOf(error);
  if (!text || isAuthFlowStateError(text) || /not a function|is undefined/i.test(text)) {
    return SECURE_SIGN_IN_FAILED_MESSAGE;
  }
  return backendName ? text.replace(new RegExp(escapeRegExp(backendName), 'gi'), 'secure sign-in') : text;
}

/**
 * The message for a provider's error code. Its description is not shown: it comes from the URL, which anyone can forge.
 */
export function refusalMessage(code: string): string {
  if (code === 'signup_disabled') return SIGN_UP_CLOSED_MESSAGE;
  return code === 'provider_disabled' ? "Google sign-in isn't set up on this server." : SECURE_SIGN_IN_FAILED_MESSAGE;
}

/** Why a reset link gave no session. Its code is good only with a verifier that the asking browser keeps until it is used. */
export function resetLinkMessage(error: unknown, wasUsedHere: boolean): string {
  const code = field(error, 'code');
  const lacksVerifier = code === 'pkce_code_verifier_not_found' || code === 'bad_code_verifier';
  return lacksVerifier && !wasUsedHere ? RESET_LINK_ELSEWHERE_MESSAGE : RESET_LINK_INVALID_MESSAGE;
}

export function mapSignUpError(error: unknown): string {
  const code = String(field(error, 'code', 'error_code') ?? '').toLowerCase();
  const message = String(textOf(error) || (field(error, 'msg') ?? '')).toLowerCase();
  const status = field(error, 'status');

  if (code === 'weak_password' || /at least \d+ characters/.test(message)) return passwordLengthMessage();
  if (code === 'user_already_registered' || code === 'email_exists' || message.includes('already registered')) {
    return ACCOUNT_EXISTS_MESSAGE;
  }
  if (code === 'over_email_send_rate_limit' || message.includes('only request this after')) {
    return 'Too many sign-up attempts. Wait a minute, then try again.';
  }
  if ((typeof status === 'number' && status >= 500) || message.includes('internal server error')) {
    return 'Account creation is temporarily unavailable. Try again in a few minutes.';
  }
  return sanitizeAuthError(error);
}
