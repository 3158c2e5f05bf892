// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useUnsavedForm } from './useUnsavedForm';

const account = vi.hoisted(() => ({ user: { id: 'ann' } }));
vi.mock('../../core/auth/useAuth', () => ({ useAuth: () => account }));

afterEach(() => {
  cleanup();
  sessionStorage.clear();
  account.user = { id: 'ann' };
});

const STORED = { name: 'Ann', bio: '' };
const open = (values = STORED, saved = STORED) =>
  renderHook((form) => useUnsavedForm('profile', form.values, form.saved), { initialProps: { values, saved } });

it('offers what was typed when the form is opened again, to the same account only', () => {
  const first = open();
  first.rerender({ values: { name: 'Ann', bio: 'Writes' }, saved: STORED });
  // Another window signs in as somebody else before this form is gone.
  account.user = { id: 'ben' };
  first.rerender({ values: { name: 'Ann', bio: 'Writes a lot' }, saved: STORED });
  first.unmount();
  expect(open().result.current.earlier).toBeNull();
  cleanup();

  account.user = { id: 'ann' };
  const again = open();
  expect(again.result.current.earlier).toEqual({ bio: 'Writes a lot' });
  // Typing in another field must not cost the text that is still on offer.
  again.rerender({ values: { name: 'Anna', bio: '' }, saved: STORED });
  again.unmount();
  expect(open().result.current.earlier).toEqual({ name: 'Anna', bio: 'Writes a lot' });
});

it('offers nothing that was saved or discarded', () => {
  const typed = { name: 'Anna', bio: '' };
  const first = open(typed);
  first.unmount();
  const second = open();
  act(() => second.result.current.discard());
  second.unmount();
  const third = open();
  expect(third.result.current.earlier).toBeNull();
  third.rerender({ values: typed, saved: STORED });
  third.rerender({ values: typed, saved: typed });
  third.unmount();
  expect(open().result.current.earlier).toBeNull();
  cleanup();

  // The save of a form that was left ended before it was opened again.
  open(typed).unmount();
  const fourth = open(typed, typed);
  fourth.rerender({ values: { name: 'Anne', bio: '' }, saved: typed });
  expect(fourth.result.current.earlier).toBeNull();
});
