/*
 * Brings pasted or dropped image files into a page: it reads their ratios, holds a place for them,
 * uploads them and then inserts the blocks that result. The page can change during the upload, so
 * the place is tracked along with the document and taken afresh at the end. One table supplies the
 * blocks and wording for each way of inserting, and notices report progress, success and failures.
 */
import { getImageErrorMessage, uploadEditorImage } from '../../data/blocks/imageStorage';
import { watchPresses } from '../../kit/hand/focusHandover';
import { editSiblings, findBlock, replaceBlock } from '../../shared/blocks/blockTree';
import { logger } from '../../shared/logger';
import type { EditorBlock } from '../../shared/records';
import { getCalloutMedia } from '../blocks/calloutLook';
import { insertBlocks } from '../model/blockLists';
import type { PageEditor } from '../page/pageEditor';
import { holdPlace, type ImagePlace, keepPlaces } from './imagePlaces';
import { createDroppedImageBlock, createPastedImageBlock, readAspectRatio } from './images';

const counted = (count: number) => `${count} image${count === 1 ? '' : 's'}`;
/**
 * Opens the success notices: "Image pasted" for one, "3 images pasted" for three.
 */
const subject = (count: number) => (count === 1 ? 'Image' : counted(count));

/** How each way of bringing images makes its blocks and words its notices. */
const WAYS = {
  paste: {
    toBlock: createPastedImageBlock,
    running: (count: number) => (count === 1 ? 'Pasting image...' : `Pasting ${count} images...`),
    done: (count: number) => `${subject(count)} pasted`,
    verb: 'Pasted',
    logLine: 'Clipboard image paste failed:',
    failure: 'Could not paste the image. Check your connection and try again.',
  },
  drop: {
    toBlock: createDroppedImageBlock,
    running: (count: number) => (count === 1 ? 'Adding image...' : `Adding ${count} images...`),
    done: (count: number) => `${subject(count)} added`,
    verb: 'Added',
    logLine: 'External image drop failed:',
    failure: 'Could not add the image. Check your connection and try again.',
  },
  dropOnCallout: {
    toBlock: createDroppedImageBlock,
    running: (count: number) => (count === 1 ? 'Adding image to callout...' : `Adding ${count} images to callout...`),
    done: (count: number) => `${subject(count)} added to callout`,
    verb: 'Added',
    logLine: 'External image drop failed:',
    failure: 'Could not add the image. Check your connection and try again.',
  },
};

/** Puts images into the target if it is a callout, else beside it; at the end of the page when it is gone. */
export function placeImages(editor: PageEditor, images: EditorBlock[], { targetId, placement }: ImagePlace): void {
  const target = targetId ? findBlock(editor.blocks, targetId) : null;
  if (target?.type === 'callout') {
    // Images in a callout are entries of its media property, added after the existing ones, and
    // not blocks of the page. The focus step at the end of insertImageFiles depends on this.
    const properties = { ...target.properties, media: [...getCalloutMedia(target), ...images] };
    editor.change(replaceBlock(editor.blocks, target.id, { ...target, properties }));
    return;
  }
  const insert = (siblings: EditorBlock[]) => insertBlocks(siblings, images, target?.id, placement);
  editor.change(target ? editSiblings(editor.blocks, target.id, insert) : insert(editor.blocks));
}

async function uploadImages(
  files: readonly File[],
  ratios: ReadonlyArray<number | null>,
  way: (typeof WAYS)[keyof typeof WAYS],
) {
  const images: EditorBlock[] = [];
  const failures: string[] = [];
  // Each file has its own try, so one failure does not stop the rest, and the images keep the
  // order of the files. The index pairs a file with its ratio.
  for (const [index, file] of files.entries()) {
    try {
      images.push(way.toBlock(file, (await uploadEditorImage(file)).url, ratios[index] ?? null));
    } catch (error) {
      logger.error(way.logLine, error);
      failures.push(getImageErrorMessage(error, way.failure));
    }
  }
  return { images, failures };
}

/**
 * Uploads image files one after another and places those that arrived. Their room is kept meanwhile, and undo calls them
 * off. Edits made meanwhile are kept.
 */
export async function insertImageFiles(
  editor: PageEditor,
  files: readonly File[],
  place: ImagePlace,
  how: keyof typeof WAYS,
): Promise<void> {
  const way = WAYS[how];
  // Starts before the first await, so that presses during the whole upload count.
  const hasGoneOn = watchPresses();
  // Kept to tell by identity, after the upload, whether the page has changed at all.
  const blocksBefore = editor.blocks;
  const ratios = await Promise.all(files.map(readAspectRatio));
  // Without a target the place is held at the last block, or at null on an empty page.
  const release = holdPlace({ ...place, targetId: place.targetId ?? editor.blocks.at(-1)?.id ?? null }, ratios);
  let shown = editor.blocks;
  const showText = () => {
    // Compares the blocks last seen with the current ones, then moves on, so each change is
    // followed from the state just before it.
    keepPlaces(shown, editor.blocks);
    shown = editor.blocks;
  };
  const stopReading = editor.document.read({ showText, forgetHistory: () => {} });
  let endStep = () => {};
  // The promise runs its function at once, so endStep is already the real one when the code below
  // calls it.
  const calledOff = new Promise<null>((resolve) => {
    endStep = editor.beginStep(() => resolve(null));
  });
  // Calling off wins the race with null. The upload loop itself is not stopped; its results are
  // merely ignored.
  const uploads = Promise.race([uploadImages(files, ratios, way), calledOff]);
  editor.notify('info', way.running(files.length), uploads);
  // Null failures mark a call-off, as opposed to an empty list, which means that nothing failed.
  const { images, failures } = (await uploads) ?? { images: [], failures: null };
  endStep();
  stopReading();
  // The place may have moved since the start, so from here on the released one counts and not the
  // argument.
  const { targetId, placement } = release(images);
  const last = images.at(-1);
  // If no image arrived and the page is untouched, a paste brings back what it had replaced. This
  // stands before the next check so that it also applies after a call-off.
  if (!last && editor.blocks === blocksBefore && how === 'paste') editor.restoreReplaced();
  if (!failures) return;
  if (!last) return editor.notify('error', failures[0] ?? way.failure);
  // The callout may have been deleted or turned into another type meanwhile. Without this check
  // the images would land beside it or at the end of the page.
  if (how === 'dropOnCallout' && findBlock(editor.blocks, targetId ?? '')?.type !== 'callout') {
    return editor.notify('error', 'The callout is no longer available. Try the drop again.');
  }
  // Asked after the upload, since the right to edit can end while it runs.
  if (!editor.mayEdit()) return;

  placeImages(editor, images, { targetId, placement });
  // The focus moves only if the user has not pressed elsewhere meanwhile. Images in a callout are
  // not blocks of the page, so the focus then goes to the callout.
  if (!hasGoneOn()) editor.focusBlock(editor.hasBlock(last.id) ? last.id : (targetId ?? last.id), 'end');
  // Two of three pasted images arriving gives "Pasted 2 images; 1 failed".
  if (failures.length === 0) editor.notify('success', way.done(images.length));
  else editor.notify('info', `${way.verb} ${counted(images.length)}; ${failures.length} failed`);
}
