/*
 * Checks which text comes out of sanitizeAuthError and mapSignUpError for errors of many shapes:
 * Error objects, plain objects with differing field names, bare strings and null. The tables pair
 * an input with the expected text, exact for the first function and a pattern for the second.
 */
import { describe, expect, it } from 'vitest';
import { mapSignUpError, SECURE_SIGN_IN_FAILED_MESSAGE, sanitizeAuthError } from './signInMessages';

describe('what a person reads of a sign-in error', () => {
  // The backend name is passed in, so these rows do not depend on the configuration. Its plus sign
  // would act as a regex quantifier if it were not escaped.
  it.each([
    [new Error('Invalid login credentials'), 'Invalid login credentials'],
    [{ message: 'HostBase+ is down. Ask HOSTBASE+.' }, 'secure sign-in is down. Ask secure sign-in.'],
    ['auth code and Code Verifier should be non-empty', SECURE_SIGN_IN_FAILED_MESSAGE],
    [new TypeError('client.auth is not a function'), SECURE_SIGN_IN_FAILED_MESSAGE],
    [{ message: '' }, SECURE_SIGN_IN_FAILED_MESSAGE],
    [{}, SECURE_SIGN_IN_FAILED_MESSAGE],
    [null, SECURE_SIGN_IN_FAILED_MESSAGE],
  ])('%j', (error, text) => expect(sanitizeAuthError(error, 'HostBase+')).toBe(text));

  // A provider text naming 6 characters still yields this application's own minimum of 12.
  it.each([
    [{ code: 'weak_password', message: 'too weak' }, /at least 12 characters/],
    [{ message: 'Password should be at least 6 characters' }, /at least 12 characters/],
    [{ error_code: 'EMAIL_EXISTS' }, /already exists/],
    [{ msg: 'User already registered' }, /already exists/],
    [{ message: 'For security purposes, you can only request this after 50 seconds.' }, /Too many/],
    [{ status: 503, message: 'x' }, /temporarily unavailable/],
    [{ status: 400, message: 'Signups not allowed' }, /^Signups not allowed$/],
  ])('sign-up: %j', (error, text) => expect(mapSignUpError(error)).toMatch(text));
});
