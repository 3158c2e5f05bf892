/*
 * Turns an Android share and its uploaded files into the payload of a new page. The blocks come in
 * a fixed order, text first, then the link, then one block per upload, and are serialized into the
 * payload's content beside metadata on where the page came from. Nothing is uploaded or saved
 * here, so the uploads must be finished before, as the blocks carry their URLs.
 */
import type { SharePayload } from '../../core/shares/shareTypes';
import type { HomeRowPlacement } from '../../data/pages/TalvoDocsHomeService';
import { newBlock } from '../../shared/blockBuilders';
import { trimmedText } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { toSafeUrl } from '../../shared/safeUrl';
import type { UploadedSharedFile } from './sharedUploads';
import { getShareTitle, isImageType, streamUrisOf } from './shareSummary';

const source = 'android_share';
const paragraph = (text: string) => newBlock('paragraph', { children: [{ text }], properties: {} });

function blockOfUpload({ name, mimeType, url, size }: UploadedSharedFile): EditorBlock {
  const children = [{ text: '' }];
  if (!isImageType(mimeType))
    return newBlock('file', { url, children, properties: { sourceName: name, mimeType, size, source } });
  return newBlock('image', {
    url,
    width: 640,
    children,
    properties: { url, caption: '', sourceName: name, altText: name, source, mimeType },
  });
}

export function buildSharedBlocks(share: SharePayload, uploads: readonly UploadedSharedFile[]): EditorBlock[] {
  const [text, url] = [trimmedText(share.text), trimmedText(share.url)];
  // Any app can share any text as a link; one that is no web address is kept as text.
  const link = toSafeUrl(url) ? newBlock('bookmark', { children: [], properties: { url } }) : paragraph(url);
  const blocks = [...(text ? [paragraph(text)] : []), ...(url ? [link] : []), ...uploads.map(blockOfUpload)];
  // A share without text, link or files still gives one empty paragraph, so the content is never
  // an empty list.
  return blocks.length > 0 ? blocks : [paragraph('')];
}

export function buildSharedPagePayload(
  share: SharePayload,
  uploads: readonly UploadedSharedFile[] = [],
  parentId: string | null = null,
  placement: HomeRowPlacement | null = null,
) {
  // A placement wins over parentId, which is then ignored. With neither, the last spread adds no
  // key, so the payload names no parent at all.
  return {
    title: getShareTitle(share),
    type: 'page',
    content: JSON.stringify(buildSharedBlocks(share, uploads)),
    metadata: {
      imported: true,
      importFormat: source,
      importedAt: new Date().toISOString(),
      sourceUrl: trimmedText(share.url) || null,
      mimeType: share.mimeType || null,
      streamCount: streamUrisOf(share).length,
      uploadedFileCount: uploads.length,
    },
    ...(placement ? { ...placement, from_default_template: true } : parentId && { parent_id: parentId }),
  };
}
