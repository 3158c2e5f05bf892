import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { localStore } from '../../core/safeStorage';
import type { PageRecord } from '../../shared/records';

const KEY = 'showsRowProperties';

interface ShownProperties {
  /** One switch for all rows, kept on this device: whoever came for the dates of one wants those of the next. */
  ofRows: boolean;
  /** The other page that has its panel of properties beside it. */
  pageId: string | null;
}

const shown = createStore<ShownProperties>(() => ({ ofRows: localStore.getText(KEY) === 'true', pageId: null }));

type Page = Pick<PageRecord, 'id' | 'type'>;
const showsOf = ({ id, type }: Page, state: ShownProperties) =>
  type === 'database_row' ? state.ofRows : state.pageId === id;

/** Whether the properties of a page are in sight: those of a row above its text, those of another page in a panel. */
export const useShowsProperties = (page: Page): boolean => useStore(shown, (state) => showsOf(page, state));

export function toggleProperties(page: Page, isShown = !showsOf(page, shown.getState())): void {
  if (page.type === 'database_row') {
    shown.setState({ ofRows: isShown });
    localStore.setText(KEY, String(isShown));
  } else {
    shown.setState({ pageId: isShown ? page.id : null });
  }
}
