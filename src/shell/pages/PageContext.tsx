import { createContext, type ReactNode, use, useCallback, useState } from 'react';
import type { EditorCommands, RegisterEditorCommands } from '../../editor';

const NO_COMMANDS: Partial<EditorCommands> = {};

const RegisterCommandsContext = createContext<RegisterEditorCommands>(() => () => {});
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

export const useRegisterEditorCommands = (): RegisterEditorCommands => use(RegisterCommandsContext);

/** What the open editor can be asked to do; empty while there is none. */
export const useEditorCommands = (): Partial<EditorCommands> => use(EditorCommandsContext);
