// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { createStore, useStore } from 'zustand';
import { useSettingsForm } from './useSettingsForm';

/**
 * Mock factories are moved above the other code, so what they use must be hoisted too. The test
 * puts in its own `use` later.
 */
const held = vi.hoisted(() => ({ use: (): unknown => null }));
vi.mock('../../core/settings/SettingsProvider', () => ({ useSettings: () => held.use() }));
vi.mock('../../core/auth/useAuth', () => ({ useAuth: () => ({ user: { id: 'ann' } }) }));

it('shows edits over what is stored, and makes what could not be saved an edit again', () => {
  const stored = { model: 'small', width: 'wide', speech: false };
  const failed = { keys: new Set(['model', 'width']), reason: 'Down' };
  const store = createStore(() => ({ settings: stored, unsaved: null as typeof failed | null }));
  // Gives the settings as they are without the failed save, or null when nothing failed.
  const takeBack = () => {
    if (!store.getState().unsaved) return null;
    store.setState({ settings: { ...stored, speech: true }, unsaved: null });
    return store.getState().settings;
  };
  held.use = () => ({ ...useStore(store), takeBack });
  const { result } = renderHook(() =>
    useSettingsForm('test', { keys: Object.keys(stored), read: (settings) => ({ ...stored, ...settings }) }),
  );
  act(() => result.current.edit(() => ({ width: 'full' })));
  // Another field has changed, so the edit of the width stays.
  act(() => store.setState({ settings: { ...stored, speech: true } }));
  expect(result.current.values).toEqual({ model: 'small', width: 'full', speech: true });
  expect(result.current.edits).toEqual({ width: 'full' });
  // Now the edited field itself has changed, which drops the edit in favour of the stored
  // "narrow".
  act(() => store.setState({ settings: { ...stored, width: 'narrow', speech: true } }));
  expect([result.current.values.width, result.current.isEdited]).toEqual(['narrow', false]);

  act(() => store.setState({ settings: { model: 'large', width: 'full', speech: true }, unsaved: failed }));
  expect([result.current.isEdited, result.current.outcome.line]).toEqual([false, expect.anything()]);
  // Taking back returns the store to "small" and "wide", which turns "large" and "full" into
  // edits. The new width then replaces "full", and "large" remains.
  act(() => result.current.edit(() => ({ width: 'comfortable' })));
  expect(result.current.edits).toEqual({ model: 'large', width: 'comfortable' });
});
