// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { PageContextProvider, useEditorCommands, useRegisterEditorCommands } from './PageContext';

it("keeps an editor's commands when the editor before it unmounts late", () => {
  const { result } = renderHook(() => ({ register: useRegisterEditorCommands(), commands: useEditorCommands() }), {
    wrapper: PageContextProvider,
  });
  // Each call registers a new object, so toBe can tell the two editors' commands apart by
  // identity.
  const mountEditor = () => {
    const commands = {
      undo: vi.fn(),
      redo: vi.fn(),
      hasStep: vi.fn(),
      insertTableOfContents: vi.fn(),
      setPageBackground: vi.fn(),
      saveQueue: { subscribe: vi.fn(), getState: vi.fn() },
    };
    let unmount = () => {};
    act(() => {
      unmount = result.current.register(commands);
    });
    return { commands, unmount };
  };
  // The second registers before the first is withdrawn, so its commands replace the first's.
  const [first, second] = [mountEditor(), mountEditor()];
  // The state now holds the second's object, not the one this function registered, so it stays.
  // Without that comparison the commands would be empty here.
  act(first.unmount);
  expect(result.current.commands).toBe(second.commands);
  act(second.unmount);
  expect(result.current.commands).toEqual({});
});
