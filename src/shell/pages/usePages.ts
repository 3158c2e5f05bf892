import { useMemo } from 'react';
import { useStore } from 'zustand';
import { useOpenPageRecord } from '../../data/pages/openPages';
import type { Breadcrumb, PageRecord, Teamspace } from '../../shared/records';
import { type PagesState, pageStore } from './pageStore';
import { buildPageTree, keepUnchangedTree, type PageTree, type SectionId } from './pageTree';

/** One page; redraws only when this page changes. */
export const usePage = (pageId: string | null | undefined): PageRecord | null =>
  useStore(pageStore, ({ byId }) => (pageId && byId.get(pageId)) || null);

/** Every page; redraws whenever any page changes. For what searches or counts, not for lists. */
export const usePages = (): readonly PageRecord[] => useStore(pageStore, ({ pages }) => pages);

export const useTeamspaces = (): readonly Teamspace[] => useStore(pageStore, ({ teamspaces }) => teamspaces);

export const useLacksTeamspaces = (): boolean => useStore(pageStore, ({ lacksTeamspaces }) => lacksTeamspaces);

/** The page in the address: with its text once it is loaded. */
export function useSelectedPage(): PageRecord | null {
  const summary = useStore(pageStore, ({ selectedPage }) => selectedPage);
  return useOpenPageRecord(summary?.id) ?? summary;
}

export const useBreadcrumbs = (): readonly Breadcrumb[] => useStore(pageStore, ({ breadcrumbs }) => breadcrumbs);

interface PagesStatus {
  isLoading: boolean;
  error: string | null;
  isEmpty: boolean;
}

export function usePagesStatus(): PagesStatus {
  const isLoading = useStore(pageStore, (state) => state.isLoading);
  const error = useStore(pageStore, (state) => state.error);
  const isEmpty = useStore(pageStore, (state) => state.pages.length === 0);
  return { isLoading, error, isEmpty };
}

const EMPTY_TREE: PageTree = { total: 0, more: 0, home: null, roots: [], childrenOf: new Map() };

function selectTree(sectionId: SectionId, showsAll: boolean): (state: PagesState) => PageTree {
  let seen: readonly PageRecord[] | null = null;
  let tree = EMPTY_TREE;
  return ({ arrangement }) => {
    if (arrangement !== seen) {
      seen = arrangement;
      tree = keepUnchangedTree(tree, buildPageTree(arrangement, sectionId, showsAll));
    }
    return tree;
  };
}

/** The tree of a section; redraws only when a page comes, goes or moves in it. Its rows read their page by `usePage`. */
export function usePageTree(sectionId: SectionId, showsAll = false): PageTree {
  return useStore(
    pageStore,
    useMemo(() => selectTree(sectionId, showsAll), [sectionId, showsAll]),
  );
}
