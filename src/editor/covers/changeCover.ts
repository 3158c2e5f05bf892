import type { PageDocument } from '../../data/pages/pageDocument';
import { applyCoverUpdate, readCover } from '../../shared/coverRules';
import type { JsonRecord } from '../../shared/records';

/** Changes the given fields of a page's cover; null removes it. */
export const changeCover = (document: PageDocument, change: JsonRecord | null): void =>
  document.changeCover(change && readCover(applyCoverUpdate(document.page, change)));
