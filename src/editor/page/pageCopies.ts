/*
 * Picks one of two page records: by the address if an id matches it, the prop copy first, and
 * otherwise by which copies exist, agree in id and hold content.
 */
import { isBlockContentEmpty } from '../../shared/blockContent';
import { prepareBlocks } from '../../shared/blocks/pageBlocks';
import type { PageRecord } from '../../shared/records';

const hasContent = (page: PageRecord) => !isBlockContentEmpty(prepareBlocks(page.content));

/** Which copy of the page the editor works on: the address decides, then what the copies hold. */
export function pickEditorPageCopy(
  contextPage: PageRecord | null | undefined,
  propPage: PageRecord | null | undefined,
  addressId?: string | null,
): PageRecord | null {
  if (addressId && propPage?.id === addressId) return propPage;
  if (addressId && contextPage?.id === addressId) return contextPage;
  if (!propPage?.id) return contextPage ?? propPage ?? null;
  if (!contextPage?.id || contextPage.id !== propPage.id) return propPage;
  // Equal content settles it before any blocks have to be prepared and checked for content.
  if (contextPage.content === propPage.content) return contextPage;
  return hasContent(propPage) && !hasContent(contextPage) ? propPage : contextPage;
}
