/*
 * Shows the media files of one cell as a row of cards and lets them be opened full screen, added,
 * moved, downloaded and deleted. The cell's value is normalized into a list held in state, and a
 * ref mirrors that list for code that runs later than the render it came from. Moves, deletions
 * and finished uploads each build a whole new list and pass it through one update step, which
 * shows it at once and hands it to the caller. Uploads run through a queue named after the cell,
 * and one that ends after unmounting reads the stored value first.
 */
import { ArrowDown, ArrowUp, Download, Plus, Trash2, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useNotification } from '../../../core/notices/NotificationProvider';
import { Dialog, DialogContent, Spinner } from '../../../kit';
import type { MediaItem, PropertyValue } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import { runSerially } from '../../../shared/runSerially';
import { moveMediaItem, normalizeMediaList, removeMediaItem } from '../../engine/values/media';
import { useClippedCount } from '../useClippedCount';
import { MediaPreview } from './MediaPreview';
import styles from './media.module.css';
import { downloadMedia } from './mediaAddresses';
import { useMediaUpload } from './useMediaUpload';

interface MediaCardsProps {
  /** Tells the cell from all others. */
  cellKey: string;
  name: string;
  value: PropertyValue;
  /**
   * Gets the whole new list, not a change to it. An upload awaits the result inside its queued
   * step, so a returned promise should settle only when the list is stored.
   */
  onUpdate: (items: MediaItem[]) => unknown;
  /** Reads the stored value anew, for an upload that ends when the cards are no longer on the screen. */
  loadValue: () => Promise<PropertyValue>;
}

/** Scrolls to the next card, and from the last ones back to the first. */
function showNextCard(list: HTMLElement) {
  const start = list.getBoundingClientRect().left;
  // Measured from the visible left edge, so cards already scrolled past have negative distances.
  const distances = [...list.children].map((card) => card.getBoundingClientRect().left - start);
  // scrollLeft can be a fraction while the two widths are rounded, so the end counts as reached up
  // to one pixel early.
  const isAtEnd = list.scrollLeft + list.clientWidth > list.scrollWidth - 1;
  // With cards starting at 0, 108 and 216, the first press scrolls by 108; a card at 0 to 1 pixel
  // counts as already in front. At the end the current offset is taken back, which leads to the
  // first card.
  list.scrollBy({ left: isAtEnd ? -list.scrollLeft : distances.find((distance) => distance > 1) });
}

/** The files of a row as cards, each with a full-screen preview. */
export function MediaCards({ cellKey, name, value, onUpdate, loadValue }: MediaCardsProps) {
  const { showNotification } = useNotification();
  // The value is kept beside the items made from it, so that a later render can tell whether the
  // items still belong to the value passed in.
  const [held, setHeld] = useState(() => ({ value, items: normalizeMediaList(value) }));
  // Setting state while rendering makes React render again before anything is drawn, so the old
  // files do not flash up. The comparison is by identity and stops the repetition once the new
  // value is held.
  if (held.value !== value) setHeld({ value, items: normalizeMediaList(value) });
  const { items } = held;
  // Lets an upload that ends renders later see the current list instead of the one its closure was
  // made with.
  const latest = useRef(items);
  useEffect(() => {
    latest.current = items;
  }, [items]);
  const [openId, setOpenId] = useState<string | null>(null);
  // Looked up anew in each render, so deleting the opened file leaves nothing here and the dialog
  // goes away with it.
  const open = items.find((item) => item.id === openId);
  const picker = useRef<HTMLInputElement>(null);
  const addButton = useRef<HTMLButtonElement>(null);
  const cards = useRef<HTMLDivElement>(null);
  // The joined ids make a text that differs once a card is added, removed or moved, but stays the
  // same across renders that only make a new array.
  const clipped = useClippedCount(cards, items.map(({ id }) => id).join());

  const update = (next: MediaItem[]) => {
    // Set here and not just by the effect, because the next queued upload may read the list before
    // React has rendered this one.
    latest.current = next;
    // Keeps the present value as the mark, so these items stay on the screen until a different
    // value is passed in.
    setHeld({ value, items: next });
    return onUpdate(next);
  };

  const isShown = useRef(false);
  useEffect(() => {
    // Set in the effect and not only as the initial value: Strict Mode runs the cleanup and then
    // the effect again on mounting, which would otherwise leave it false.
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  // Each upload adds to what the one before it has stored.
  const add = (added: MediaItem[]) =>
    runSerially(`files of ${cellKey}`, async () => {
      // Files that were added elsewhere since the cards went must not be overwritten.
      const stored = isShown.current ? undefined : await loadValue().catch(() => undefined);
      // A failed read falls back to the list in memory. For example, with a and b in memory and c
      // uploaded, a, b, c is saved; if the cards are gone and a and d are stored by now, it is a,
      // d, c.
      await update([...(stored === undefined ? latest.current : normalizeMediaList(stored)), ...added]);
    });
  const { isUploading, upload, dropArea } = useMediaUpload(add);

  const download = (item: MediaItem) => {
    downloadMedia(item).catch((error: unknown) => {
      logger.error('A file could not be downloaded:', error);
      showNotification({ message: 'Could not download this file. Check your connection and try again.' });
    });
  };

  return (
    <div className={styles.files} {...dropArea}>
      <div ref={cards} className={styles.cards}>
        {items.map((item) => (
          <div key={item.id} className={styles.card}>
            <button
              type="button"
              className={styles.preview}
              aria-label={`Open ${item.name} full screen`}
              onClick={(event) => {
                event.stopPropagation();
                setOpenId(item.id);
              }}
            >
              <MediaPreview item={item} />
            </button>
            <span className={styles.name} title={item.name}>
              {item.name}
            </span>
          </div>
        ))}
      </div>
      {clipped > 0 && (
        <button
          type="button"
          className={styles.unseen}
          // The keyboard reaches every card by itself.
          tabIndex={-1}
          title={items.map((item) => item.name).join('\n')}
          aria-label={`Show more files of ${name}`}
          data-mark={`+${Math.min(clipped, items.length - 1)}`}
          onClick={(event) => {
            event.stopPropagation();
            // The children of this element must be the cards alone, since both the scrolling and
            // the return of focus take them by position.
            if (cards.current) showNextCard(cards.current);
          }}
        />
      )}
      <button
        ref={addButton}
        type="button"
        data-quiet={isUploading ? undefined : ''}
        className={styles.add}
        aria-label={`Add files to ${name}`}
        title="Add files"
        disabled={isUploading}
        onClick={(event) => {
          event.stopPropagation();
          // The file input is hidden, so this button opens it. The click made here bubbles as
          // well, which is why the input stops it too.
          picker.current?.click();
        }}
      >
        {isUploading ? <Spinner size="sm" /> : <Plus aria-hidden />}
      </button>
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        aria-label={`Files for ${name}`}
        onClick={(event) => event.stopPropagation()}
        onChange={({ target }) => {
          // The files are copied into an array before the next line empties the input. Emptying it
          // lets the same file be picked twice in a row, which would otherwise cause no change
          // event.
          void upload([...(target.files ?? [])]);
          target.value = '';
        }}
      />
      {open && (
        <Dialog open onOpenChange={() => setOpenId(null)}>
          <DialogContent
            isolated
            size="full"
            showClose={false}
            aria-label={`${open.name} media preview`}
            // The value of a card in a gallery only became buttons when it was pressed. A deleted file has none.
            finalFocus={() => {
              // Card order equals list order, so the index finds the card even after a move. A
              // deleted file gives -1, which matches no child, and focus goes to the add button.
              const index = latest.current.findIndex(({ id }) => id === openId);
              return cards.current?.children[index]?.querySelector('button') ?? addButton.current;
            }}
          >
            <div className={styles.fullHead}>
              <span className={styles.name}>{open.name}</span>
              {/* A table has no room for them beside its small pictures. */}
              <MediaActions item={open} items={items} onUpdate={update} onDownload={download} />
              <button
                type="button"
                className={styles.close}
                aria-label="Close media preview"
                onClick={() => setOpenId(null)}
              >
                <X size={18} aria-hidden />
              </button>
            </div>
            <div className={styles.stage}>
              <MediaPreview item={open} isFull />
            </div>
          </DialogContent>
        </Dialog>
      )}
    </div>
  );
}

interface MediaActionsProps {
  item: MediaItem;
  items: MediaItem[];
  onUpdate: (items: MediaItem[]) => void;
  onDownload: (item: MediaItem) => void;
}

/**
 * Works on the list of the current render and passes complete new lists up. The first file cannot
 * move up and the last cannot move down, so the target index stays within the list.
 */
function MediaActions({ item, items, onUpdate, onDownload }: MediaActionsProps) {
  const index = items.findIndex(({ id }) => id === item.id);
  const { name } = item;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps clicks on the actions away from the row
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div className={styles.actions} onClick={(event) => event.stopPropagation()}>
      <button
        type="button"
        aria-label={`Move ${name} media up`}
        disabled={index === 0}
        onClick={() => onUpdate(moveMediaItem(items, index, index - 1))}
      >
        <ArrowUp aria-hidden />
      </button>
      <button
        type="button"
        aria-label={`Move ${name} media down`}
        disabled={index === items.length - 1}
        onClick={() => onUpdate(moveMediaItem(items, index, index + 1))}
      >
        <ArrowDown aria-hidden />
      </button>
      {item.download_url && (
        <a
          href={item.download_url}
          download={name}
          aria-label={`Download ${name}`}
          title="Download"
          onClick={(event) => {
            // The link keeps its address for the browser's own link menu, while a plain click goes
            // through the handler, which can report a failure.
            event.preventDefault();
            onDownload(item);
          }}
        >
          <Download aria-hidden />
        </a>
      )}
      <button
        type="button"
        aria-label={`Delete ${name}`}
        data-hands-over-focus
        title="Delete"
        onClick={() => onUpdate(removeMediaItem(items, item.id))}
      >
        <Trash2 aria-hidden />
      </button>
    </div>
  );
}
