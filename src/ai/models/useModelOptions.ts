import { useCallback, useEffect, useRef, useState } from 'react';
import { holdFailedRequest } from '../../kit/failedRequests';
import { CREDENTIALS_CHANGED_EVENT, fetchAllModels, type ModelOffer } from './modelCatalog';

export interface ModelOptionsState extends ModelOffer {
  loading: boolean;
  /** Loads again, past the cache. */
  reload: () => void;
}

const NOTHING_YET = { models: [], failures: [], live: [], loading: true };

/** The models of these providers (pass a constant), loaded again whenever a credential changes. */
export function useModelOptions(providers: readonly string[]): ModelOptionsState {
  const [state, setState] = useState<ModelOffer & { loading: boolean }>(NOTHING_YET);
  const latestLoad = useRef(0);

  const load = useCallback(
    async (force: boolean, isQuiet = false) => {
      const thisLoad = ++latestLoad.current;
      if (!isQuiet) setState((previous) => ({ ...previous, loading: true }));
      const offer = await fetchAllModels(providers, { force });
      if (thisLoad === latestLoad.current) setState({ ...offer, loading: false });
    },
    [providers],
  );
  const reload = useCallback(() => void load(true), [load]);

  useEffect(() => {
    void load(false);
    window.addEventListener(CREDENTIALS_CHANGED_EVENT, reload);
    return () => window.removeEventListener(CREDENTIALS_CHANGED_EVENT, reload);
  }, [load, reload]);

  const { failures, loading } = state;
  useEffect(() => {
    // What is on the screen stays meanwhile, with the field in which somebody may be typing.
    if (failures.length > 0 && !loading) return holdFailedRequest(() => load(true, true));
  }, [failures, loading, load]);

  return { ...state, reload };
}
