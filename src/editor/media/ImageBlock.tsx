/*
 * Shows an image block: a resizable picture with its caption once the block has an address,
 * otherwise a form that takes an upload or a typed or pasted address. The picture asks for its
 * media address only when it is near the viewport, and until the image loads its frame uses a
 * recorded or formerly seen ratio. Blocks filled by address are noted in a set kept per editor, so
 * that the first load can write the measured ratio into the block. For other images without a
 * recorded ratio, the ratio is only remembered outside the block.
 */
import { ImageIcon } from 'lucide-react';
import { useEffect, useState } from 'react';
import { getImageErrorMessage, uploadEditorImage } from '../../data/blocks/imageStorage';
import { signAhead } from '../../data/blocks/mediaStorage';
import { useMediaAddress } from '../../data/blocks/useMediaAddress';
import { Button, FileButton, Input, Spinner } from '../../kit';
import { type BlockSlotProps, useEditor } from '../page/EditorContext';
import { Caption } from './Caption';
import { DropZone } from './DropZone';
import {
  clampImageWidth,
  getImageAltText,
  getImageAspectRatio,
  getImageCaption,
  measureRatio,
  readAspectRatio,
} from './images';
import styles from './media.module.css';
import { ResizableBox } from './ResizableBox';
import { addedByAddress, getSeenRatio, rememberRatio } from './seenRatios';
import { useFixedFrame } from './useFixedFrame';
import { useIsNear } from './useIsNear';
import { useBlockUpload } from './usePageUpload';

export function ImageBlock(props: BlockSlotProps) {
  const { data, onChange, readOnly } = props;
  // An empty address counts as none. Readers get a note instead of the form, because the form
  // would change the block.
  if (!data.url) return readOnly ? <p className={styles.note}>No image.</p> : <EmptyImage {...props} />;
  // The address is the key of the picture, so a new address mounts a fresh one and its load state,
  // attempt count and seen ratio start over.
  return (
    <div className={styles.block}>
      <ResizableBox
        width={clampImageWidth(data.width)}
        onResize={readOnly ? undefined : (width) => onChange({ width })}
      >
        <Picture key={data.url} {...props} />
        <Caption {...props} text={getImageCaption(data)} />
      </ResizableBox>
    </div>
  );
}

/** Loaded only near the viewport, in a frame that keeps its room until then. */
function Picture({ data: block, onChange, readOnly }: BlockSlotProps) {
  const { editor } = useEditor();
  const [isNear, frame] = useIsNear();
  // Raised by retry, so that the hook gets a changed argument although the address is still the
  // same.
  const [attempt, setAttempt] = useState(0);
  const [load, setLoad] = useState<'loading' | 'loaded' | 'failed'>('loading');
  const media = useMediaAddress(isNear ? (block.url ?? null) : null, attempt);
  // A browser that prints waits until lazy pictures are loaded, but only if their addresses are known by then.
  useEffect(() => {
    if (block.url) signAhead(block.url);
  }, [block.url]);
  const recordedRatio = getImageAspectRatio(block);
  // Read once on mounting, so a ratio remembered by onLoad does not alter this frame while it is
  // shown.
  const [seenRatio] = useState(() => getSeenRatio(block.id));
  const fixed = useFixedFrame();
  // A recorded ratio wins in every state. Without one, the frame takes the seen ratio while
  // loading and 'auto' after loading, unless the frame is held, in which case the seen ratio
  // stays. With neither, the style is left unset.
  const aspectRatio = recordedRatio ?? (load === 'loaded' && !fixed.isHeld ? 'auto' : (seenRatio ?? undefined));
  const error =
    media?.state === 'failed'
      ? 'This image could not be loaded securely. Check your connection and retry.'
      : load === 'failed' && 'This image could not be displayed. Check your connection and retry.';

  const retry = () => {
    // Without this reset a 'failed' load would keep the alert on screen, and the new attempt would
    // never get an img element.
    setLoad('loading');
    setAttempt(attempt + 1);
  };
  const onLoad = (image: HTMLImageElement) => {
    setLoad('loaded');
    const ratio = measureRatio(image);
    if (recordedRatio !== null) return;
    // The id is removed whatever the other conditions say, so the ratio is written at most once
    // per added address. If it cannot be measured or the block is read-only, the code goes on to
    // remembering it below.
    if (addedByAddress(editor).delete(block.id) && ratio !== null && !readOnly) {
      editor.amend(() => onChange({ properties: { ...block.properties, aspectRatio: ratio } }));
      return;
    }
    rememberRatio(block.id, ratio);
    fixed.hold(image);
  };
  // With the focus on the block itself, Backspace deletes it and Enter writes below it.
  const focusBlock = () => {
    // Gives up the held frame before the focus moves, even if the block's element is not found.
    fixed.release();
    const element = document.getElementById(`block-${block.id}`);
    if (!element) return;
    editor.store.setActive(block.id);
    // Makes the element focusable by script without adding it to the tab order.
    element.tabIndex = -1;
    element.focus({ preventScroll: true });
  };
  return (
    <div ref={frame} className={styles.picture} data-state={error ? 'failed' : load} style={{ aspectRatio }}>
      {error ? (
        <>
          <p role="alert">{error}</p>
          <Button variant="outline" size="sm" data-hands-over-focus onClick={retry}>
            Retry image
          </Button>
        </>
      ) : media?.state === 'ready' ? (
        <img
          src={media.address}
          alt={getImageAltText(block)}
          loading="lazy"
          decoding="async"
          referrerPolicy="no-referrer"
          onLoad={({ currentTarget }) => onLoad(currentTarget)}
          className={fixed.isHeld ? styles.fitted : undefined}
          onError={() => setLoad('failed')}
          onPointerUp={focusBlock}
        />
      ) : (
        'Loading image...'
      )}
    </div>
  );
}

function EmptyImage({ data, onChange }: BlockSlotProps) {
  const { editor } = useEditor();
  const [address, setAddress] = useState('');
  const { upload, isUploading, error } = useBlockUpload(
    data.id,
    async (file) => {
      const { url } = await uploadEditorImage(file);
      // The ratio comes from the file itself and arrives in the same change as the address, so the
      // picture has its frame from the first render. An unreadable ratio becomes undefined.
      return { url, properties: { aspectRatio: (await readAspectRatio(file)) ?? undefined } };
    },
    {
      logLine: 'Error uploading image:',
      describe: (failure) => getImageErrorMessage(failure, 'Image upload failed. Check your connection and try again.'),
    },
  );
  const commit = (text: string) => {
    // Leaving the field blank ends here, so a mere blur changes nothing.
    if (!text.trim()) return;
    // Noted before the change, because the picture that the change mounts looks for this id when
    // it loads.
    addedByAddress(editor).add(data.id);
    onChange({ url: text.trim() });
  };
  const commitAndGoOn = (text: string) => {
    commit(text);
    editor.focusBlock(data.id);
  };
  return (
    <DropZone onFile={upload} error={error}>
      <p>
        <ImageIcon aria-hidden /> Upload an image or paste a URL
      </p>
      <Input
        aria-label="Image URL"
        placeholder="Paste image URL..."
        value={address}
        onChange={(event) => setAddress(event.target.value)}
        onPaste={(event) => {
          const pasted = event.clipboardData.getData('text/plain');
          // Only a complete URL pasted into an empty field is committed at once. "cat.png" does
          // not parse without a base, so it is pasted as ordinary text.
          if (address !== '' || !URL.canParse(pasted)) return;
          // Keeps the text out of the field, so the blur that follows finds it blank and does not
          // commit a second time.
          event.preventDefault();
          commitAndGoOn(pasted);
        }}
        onBlur={() => commit(address)}
        onKeyDown={(event) => event.key === 'Enter' && commitAndGoOn(address)}
      />
      or
      <FileButton accept="image/*" disabled={isUploading} onFile={upload}>
        {isUploading && <Spinner />} {isUploading ? 'Uploading...' : 'Upload Image'}
      </FileButton>
    </DropZone>
  );
}
