/*
 * Holds the row templates, how far loading them has come, and whether their gallery is open.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { TemplateRecord } from '../../../data/templates/TemplateService';

/** The row templates that the "New" buttons offer. */
interface TemplateState {
  templates: readonly TemplateRecord[];
  /**
   * While this is 'stale', the empty list does not mean that there are no templates.
   */
  status: 'stale' | 'loading' | 'loaded' | 'failed';
  isGalleryOpen: boolean;
}

export type TemplateStore = StoreApi<TemplateState>;

export const createTemplateStore = (): TemplateStore =>
  createStore<TemplateState>(() => ({ templates: [], status: 'stale', isGalleryOpen: false }));
