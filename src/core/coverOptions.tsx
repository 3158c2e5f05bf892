import { createContext, type ReactNode, use, useMemo } from 'react';

interface CoverOptions {
  /** Asks the frame to show the cover picker for the open page, which has no cover yet. */
  onRequestCoverOptions: () => void;
}

const CoverOptionsContext = createContext<CoverOptions | null>(null);

export function CoverOptionsProvider({ onRequestCoverOptions, children }: CoverOptions & { children: ReactNode }) {
  const value = useMemo(() => ({ onRequestCoverOptions }), [onRequestCoverOptions]);
  return <CoverOptionsContext value={value}>{children}</CoverOptionsContext>;
}

export function useCoverOptions(): CoverOptions {
  const value = use(CoverOptionsContext);
  if (!value) throw new Error('useCoverOptions must be used within a CoverOptionsProvider');
  return value;
}
