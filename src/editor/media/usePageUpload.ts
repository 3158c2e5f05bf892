import { saveWhenReachable } from '../../data/autosave/reconnect';
import { type UploadFailure, useUpload } from '../../data/blocks/useUpload';
import { findDocument } from '../../data/pages/openPages';
import { PageService } from '../../data/pages/PageService';
import { openDocument, type PageDocument } from '../../data/pages/pageDocument';
import { findBlock, replaceBlock } from '../../shared/blocks/blockTree';
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { useEditor } from '../page/EditorContext';

/** The page as it is by now. While no screen shows it, only the server knows what others have changed. */
async function currentDocument({ pageId, userId }: PageDocument): Promise<PageDocument> {
  const open = findDocument(pageId);
  return open?.isShown ? open : saveWhenReachable(async () => openDocument(await PageService.getPage(pageId), userId));
}

interface PagePart<Value> extends UploadFailure {
  /** Names the part of the page that the file is for. */
  part: string;
  read: (document: PageDocument) => unknown;
  send: (file: File) => Promise<Value>;
  put: (document: PageDocument, value: Value) => unknown;
}

/** An upload for a part of this page, which gets it also when the page was left meanwhile. */
export function usePageUpload<Value>({ part, ...upload }: PagePart<Value>) {
  const { document } = useEditor().editor;
  return useUpload({ ...upload, place: `${document.pageId} ${part}`, find: () => currentDocument(document) });
}

/** An upload that fills an empty block. The filled block takes the focus, unless the user went on elsewhere. */
export function useBlockUpload(
  blockId: string,
  send: (file: File) => Promise<Partial<EditorBlock>>,
  failure: UploadFailure,
) {
  const { editor } = useEditor();
  return usePageUpload({
    ...failure,
    part: blockId,
    read({ blocks }) {
      const block = findBlock(blocks, blockId);
      return block && [block.type, block.url || null];
    },
    async send(file) {
      const element = document.getElementById(`block-${blockId}`);
      if (element && !isElsewhere(blockId)) {
        // The pressed button is disabled now, and what is typed on would go nowhere. On the block it begins a new line.
        element.tabIndex = -1;
        element.focus({ preventScroll: true });
      }
      return send(file);
    },
    put(open, changes) {
      const block = findBlock(open.blocks, blockId);
      if (!block) return;
      const filled = { ...changes, properties: { ...asRecord(block.properties), ...asRecord(changes.properties) } };
      if (open !== editor.document) return open.edit(replaceBlock(open.blocks, blockId, { ...block, ...filled }));
      // Others may have locked the page meanwhile.
      if (!editor.mayEdit()) return;
      editor.handleBlockChange(blockId, filled);
      if (isElsewhere(blockId)) return;
      document.getElementById(`block-${blockId}`)?.blur();
      editor.focusBlock(blockId);
    },
  });
}

function isElsewhere(blockId: string): boolean {
  const { activeElement, body } = document;
  return activeElement !== body && !document.getElementById(`block-${blockId}`)?.contains(activeElement);
}
