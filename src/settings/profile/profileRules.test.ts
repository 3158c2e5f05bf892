/*
 * Pins down the rules for profile input: which usernames and addresses pass, which picture files
 * are refused, and what is taken from a file name as its extension.
 */
import { expect, test } from 'vitest';
import { avatarExtension, avatarRefusal, validateProfileForm } from './profileRules';

// "a-" is both too short and wrongly spelled; the expected message shows that the character rule
// wins.
test.each([
  ['', 'ada@example.com', {}],
  ['ab', 'ada@example.com', { username: 'Username must be at least 3 characters long' }],
  ['a-', 'ada@example.com', { username: 'Username can only contain letters, numbers, and underscores' }],
  ['ada_1', '', { email: 'Email is required' }],
  ['ada_1', 'ada.l@example', { email: 'Please enter a valid email address' }],
])('the username "%s" with the address "%s"', (username, email, errors) => {
  expect(validateProfileForm({ username, email })).toEqual(errors);
});

// The limit itself is allowed: 5,242,880 bytes pass and one more is refused.
test.each([
  ['image/webp', 5_242_880, null],
  ['image/png', 5_242_881, 'Image size should be less than 5MB'],
  ['image/svg+xml', 10, 'Please upload a valid image (JPEG, PNG, or WebP)'],
])('an avatar of type %s and %d bytes', (type, size, refusal) => {
  expect(avatarRefusal({ type, size })).toBe(refusal);
});

// In an address "#" starts the fragment and "?" the query, so both become underscores. A name
// without a dot is used whole.
test("a picture's extension cannot cut its address short", () => {
  expect(['me.final.PNG', 'photo', 'photo #1?'].map(avatarExtension)).toEqual(['PNG', 'photo', 'photo__1_']);
});
