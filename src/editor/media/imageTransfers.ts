/*
 * Routes images that are pasted or dropped on the page to their place, and shows a notice where
 * nothing can be taken. An event is narrowed to an element that the page owns, then to the block
 * around it, because a callout accepts more than other blocks do. Dragging over and dropping share
 * one acceptance test and one calculation of the place, so the line shown during a drag agrees
 * with where the files go. That line is the only state kept between events, separate for each
 * call.
 */
import type { ClipboardEvent, DragEvent, SyntheticEvent } from 'react';
import { isTextWithPicture } from '../../platform/clipboard';
import { findBlock } from '../../shared/blocks/blockTree';
import { IMAGE_BLOCK_DRAG_TYPE } from '../model/clipboard';
import { createDropLine } from '../page/blockDrag';
import { dropPlaceAt, dropPlaceBeside } from '../page/blockGeometry';
import type { EditorContextValue } from '../page/EditorContext';
import { insertImageFiles, placeImages } from './imageInsertion';
import { collectImageFiles, createImageBlockFromUrl, getDroppedWebUrl } from './images';
import { addedByAddress } from './seenRatios';

/** Values of properties take files by themselves. */
const PROPERTY_AREAS = '[data-block-type^="database"], .database-row-properties-panel, .page-properties-panel';

const onlyImages = (how: string) => `Only images can be ${how} here. Type /file to attach another kind of file.`;

/**
 * The handlers run in the capture phase, so stopping an event here keeps it from handlers deeper
 * in the tree, and the browser neither pastes nor opens the file itself.
 */
function consume(event: SyntheticEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

/** The handlers by which images are pasted or dropped into the page, or dragged into a callout. */
export function createImageTransfers({ editor, operations }: EditorContextValue) {
  /** The element of an event that is the page's to handle. Events of dialogs arrive here too, through React. */
  const ownTarget = ({ target, currentTarget }: SyntheticEvent): Element | null => {
    const element = target instanceof Element && currentTarget.contains(target) ? target : null;
    return element?.closest(PROPERTY_AREAS) ? null : element;
  };
  // The nearest ancestor with an id counts, so among nested blocks the innermost one is found.
  const blockAt = (element: Element | null) => {
    const id = element?.closest<HTMLElement>('[data-block-id]')?.dataset.blockId;
    return id ? findBlock(editor.blocks, id) : null;
  };
  /** A callout takes files, image blocks and addresses; the rest of the page takes files. */
  const acceptsDrop = (event: DragEvent): boolean => {
    const target = ownTarget(event);
    // A drop zone of its own gets the event unconsumed.
    if (!target || target.closest('[data-drop-zone]')) return false;
    // During a drag the browser reveals the types but not the data. Whether the files are images
    // is therefore only known in the drop.
    const { types } = event.dataTransfer;
    const isImageBlock = types.includes(IMAGE_BLOCK_DRAG_TYPE);
    if (blockAt(target)?.type !== 'callout') return types.includes('Files') && !isImageBlock;
    return isImageBlock || types.includes('Files') || types.includes('text/uri-list');
  };

  /** Where dropped files go: to the nearer edge of the line under them, also of one in a column. */
  const dropPlaceOf = ({ target, clientY }: DragEvent) => {
    const list = target instanceof Element && target.closest<HTMLElement>('.block-editor-container');
    if (!list) return null;
    const block = target.closest<HTMLElement>('[data-block-id]');
    // With no block under the pointer, or one whose type starts with "column", the place is found
    // from the whole list and the pointer's height.
    const isLine = block && !block.dataset.blockType?.startsWith('column');
    const place = isLine ? dropPlaceBeside(block, list, clientY) : dropPlaceAt(list, clientY);
    return place && { ...place, list };
  };
  // Created at the first accepted position and reused while the drag moves on. It is set back to
  // null so that the next drag builds one in its own list.
  let line: ReturnType<typeof createDropLine> | null = null;
  const hideLine = () => {
    line?.remove();
    line = null;
  };

  return {
    onPasteCapture(event: ClipboardEvent) {
      const files = collectImageFiles(event.clipboardData);
      const target = ownTarget(event);
      if (!target) return;
      if (files.length === 0) {
        // Files that come with plain text give no notice, and the event runs on unconsumed in
        // either case.
        const isOtherFile = event.clipboardData.files.length > 0 && !event.clipboardData.getData('text/plain');
        if (isOtherFile) {
          editor.restoreReplaced();
          editor.notify('info', onlyImages('pasted'));
        }
        return;
      }
      // Copied table cells can bring a picture of themselves. Such a paste is left to the handling
      // of text.
      if (isTextWithPicture(event.clipboardData)) return;
      consume(event);
      // A paste outside any known block goes below the active one.
      const targetId = blockAt(target)?.id ?? editor.store.get().activeId;
      void insertImageFiles(editor, files, { targetId, placement: 'below' }, 'paste');
    },

    onDragStartCapture(event: DragEvent) {
      const block = blockAt(ownTarget(event));
      if (!block || !(event.target instanceof HTMLImageElement)) return;
      event.dataTransfer.effectAllowed = 'move';
      // An image of a callout is marked too, or dropping it would upload it again as a file.
      event.dataTransfer.setData(IMAGE_BLOCK_DRAG_TYPE, block.id);
    },

    onDragOverCapture(event: DragEvent) {
      const isAccepted = acceptsDrop(event);
      // A callout takes the image into itself, so no line is shown over it.
      const place = isAccepted && blockAt(ownTarget(event))?.type !== 'callout' ? dropPlaceOf(event) : null;
      if (place) {
        line ??= createDropLine(place.list);
        line.show(place.lineTop);
      } else hideLine();
      if (!isAccepted) return;
      consume(event);
      // A dragged image allowed only a move when it started, and the browser refuses a drop whose
      // effect was not allowed.
      event.dataTransfer.dropEffect = event.dataTransfer.types.includes(IMAGE_BLOCK_DRAG_TYPE) ? 'move' : 'copy';
    },

    onDragLeaveCapture({ currentTarget, relatedTarget }: DragEvent) {
      // This event also fires between two elements inside the page. Only when the element entered
      // lies outside, or there is none, has the drag left.
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) hideLine();
    },

    onDropCapture(event: DragEvent) {
      hideLine();
      if (!acceptsDrop(event)) return;
      consume(event);
      const block = blockAt(ownTarget(event));
      const calloutId = block?.type === 'callout' ? block.id : null;
      const imageId = event.dataTransfer.getData(IMAGE_BLOCK_DRAG_TYPE);
      const files = collectImageFiles(event.dataTransfer);
      const address = getDroppedWebUrl(event.dataTransfer);
      // The order matters: one drag can carry a block id, files and an address together. The id
      // goes first, so an existing image is moved and not uploaded again.
      if (calloutId && imageId) operations.moveImageIntoCallout(imageId, calloutId);
      else if (calloutId && files.length > 0)
        void insertImageFiles(editor, files, { targetId: calloutId, placement: 'below' }, 'dropOnCallout');
      else if (files.length > 0) {
        const { besideId: targetId = null, placement = 'below' } = dropPlaceOf(event) ?? {};
        void insertImageFiles(editor, files, { targetId, placement }, 'drop');
      } else if (calloutId && address) {
        const image = createImageBlockFromUrl(address);
        // Noted before the block is placed, so the id is already in the set when the image first
        // loads.
        addedByAddress(editor).add(image.id);
        placeImages(editor, [image], { targetId: calloutId, placement: 'below' });
        editor.focusBlock(calloutId, 'end');
        editor.notify('success', 'Image added to callout');
      } else if (event.dataTransfer.types.includes('Files')) {
        editor.notify('info', onlyImages('dropped'));
      } else editor.notify('error', 'Only HTTP or HTTPS image links can be dropped here.');
      // For a mixed drop: of two images and a PDF, `files` holds 2 and the transfer 3, so the
      // images go in and the notice accounts for the rest.
      if (files.length > 0 && event.dataTransfer.files.length > files.length) {
        editor.notify('info', onlyImages('dropped'));
      }
    },
  };
}
