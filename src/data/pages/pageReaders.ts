import { apiRequest } from '../../core/backend/apiRequest';
import type { PropertyReader } from '../../database/engine/formula/readerNames';
import { pagePath } from './pageApi';

/** The columns of other databases that would lack something without a page and the databases in it. */
export async function getPageReaders(pageId: string): Promise<PropertyReader[]> {
  const { readers = [] } = await apiRequest<{ readers?: PropertyReader[] }>(`${pagePath(pageId)}/readers`, {
    fallbackMessage: 'Could not look for what reads this page',
  });
  return readers;
}
