import { createContext, type ReactNode, use, useCallback, useMemo, useRef, useState } from 'react';
import { stampLocalEdit } from '../../data/pages/localStamps';
import type { EditorCommands, EditorPageContext } from '../../editor';
import type { PageRecord } from '../../shared/records';

const NO_COMMANDS: Partial<EditorCommands> = {};

const PageContext = createContext<EditorPageContext>({
  page: null,
  setPage: () => {},
  registerEditorCommands: () => () => {},
});
const EditorCommandsContext = createContext(NO_COMMANDS);

interface PageContextProviderProps {
  page: PageRecord | null;
  /** Applies a change to the store at once; the caller saves it. */
  onPageUpdate: (page: PageRecord) => void;
  children: ReactNode;
}

/** The page that is open in the editor, for what is drawn around and inside it. */
export function PageContextProvider({ page, onPageUpdate, children }: PageContextProviderProps) {
  const latest = useRef(page);
  latest.current = page;
  const [commands, setCommands] = useState(NO_COMMANDS);

  const setPage = useCallback<EditorPageContext['setPage']>(
    (change) => {
      const next = typeof change === 'function' ? change(latest.current) : change;
      if (!next) return;
      const stamped = stampLocalEdit(next);
      latest.current = stamped;
      onPageUpdate(stamped);
    },
    [onPageUpdate],
  );
  const onTitleChange = useCallback(
    (title: string) =>
      setPage((current) => current && { ...current, title, properties: { ...current.properties, title } }),
    [setPage],
  );
  const registerEditorCommands = useCallback((registered: EditorCommands) => {
    setCommands(registered);
    // An editor that unmounts after its successor mounted must not remove the successor's commands.
    return () => setCommands((current) => (current === registered ? NO_COMMANDS : current));
  }, []);

  const value = useMemo(
    () => ({ page, setPage, onTitleChange, registerEditorCommands }),
    [page, setPage, onTitleChange, registerEditorCommands],
  );
  return (
    <PageContext value={value}>
      <EditorCommandsContext value={commands}>{children}</EditorCommandsContext>
    </PageContext>
  );
}

export const usePageContext = (): EditorPageContext => use(PageContext);

/** What the open editor can be asked to do; empty while there is none. */
export const useEditorCommands = (): Partial<EditorCommands> => use(EditorCommandsContext);
