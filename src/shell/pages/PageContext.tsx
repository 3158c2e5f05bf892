import { createContext, type ReactNode, use, useCallback, useMemo, useState } from 'react';
import { editOpenPage } from '../../data/pages/openPages';
import type { EditorCommands, EditorPageContext } from '../../editor';
import { useSelectedPage } from './usePages';

const NO_COMMANDS: Partial<EditorCommands> = {};

const RegisterCommandsContext = createContext<EditorPageContext['registerEditorCommands']>(() => () => {});
const EditorCommandsContext = createContext(NO_COMMANDS);

/** Lets the editor hand its commands to the menu above it. */
export function PageContextProvider({ children }: { children: ReactNode }) {
  const [commands, setCommands] = useState(NO_COMMANDS);
  const registerEditorCommands = useCallback((registered: EditorCommands) => {
    setCommands(registered);
    // An editor that unmounts after its successor mounted must not remove the successor's commands.
    return () => setCommands((current) => (current === registered ? NO_COMMANDS : current));
  }, []);
  return (
    <RegisterCommandsContext value={registerEditorCommands}>
      <EditorCommandsContext value={commands}>{children}</EditorCommandsContext>
    </RegisterCommandsContext>
  );
}

/** The page that is open in the editor, for what is drawn around it. */
export function usePageContext(): EditorPageContext {
  const page = useSelectedPage();
  const registerEditorCommands = use(RegisterCommandsContext);
  return useMemo(
    () => ({
      page,
      setPage: (change) => page && editOpenPage(page.id, typeof change === 'function' ? change : () => change),
      registerEditorCommands,
    }),
    [page, registerEditorCommands],
  );
}

/** What the open editor can be asked to do; empty while there is none. */
export const useEditorCommands = (): Partial<EditorCommands> => use(EditorCommandsContext);
