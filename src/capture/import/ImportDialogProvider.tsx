/*
 * Shares the function that opens the import dialog and the count of completed imports with the
 * components below.
 */
import { createContext, type ReactNode, use, useMemo } from 'react';

interface ImportDialogAccess {
  openImportDialog?: () => void;
  /** Grows by one with each import that completes. */
  importCompletionVersion: number;
}

/**
 * Readers outside a provider get no opener and a count of 0, so they must cope with a missing
 * function.
 */
const ImportDialogContext = createContext<ImportDialogAccess>({ importCompletionVersion: 0 });

type ImportDialogProviderProps = Partial<ImportDialogAccess> & { children: ReactNode };

export function ImportDialogProvider({
  openImportDialog,
  importCompletionVersion = 0,
  children,
}: ImportDialogProviderProps) {
  // Keeps the same object until one of the two values changes; a new one on each render would
  // re-render all readers.
  const value = useMemo(
    () => ({ openImportDialog, importCompletionVersion }),
    [openImportDialog, importCompletionVersion],
  );
  return <ImportDialogContext value={value}>{children}</ImportDialogContext>;
}

export const useImportDialog = (): ImportDialogAccess => use(ImportDialogContext);
