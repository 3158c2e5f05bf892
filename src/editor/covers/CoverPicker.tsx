/*
 * Offers the ways to set a page's cover in one dialog: a color, a saved picture, an Openverse
 * picture, an upload or a link. Colors, links, and gallery and Openverse pictures end in
 * applyCoverChoice, which closes the dialog and hands a PageCover to the caller. Uploads go
 * through useUserImages instead, which is given its own function for changing the document. The
 * same hook supplies the gallery's addresses and the upload's progress and error.
 */
import { type ReactNode, useState } from 'react';
import { COVER_IMAGES } from '../../data/blocks/userImages';
import { Button, Dialog, DialogContent, DialogFooter, DialogTitle, FileButton, Input, Spinner } from '../../kit';
import { StateLine } from '../../kit/States';
import { normalizeHexColor } from '../../shared/coverRules';
import type { PageCover } from '../../shared/records';
import { toSafeHttpUrl } from '../../shared/safeUrl';
import { changeCover } from './changeCover';
import { OpenverseImages } from './OpenverseImages';
import { buildCoverAttribution } from './openverse';
import styles from './pickers.module.css';
import { Thumbnail } from './Thumbnail';
import { useUserImages } from './useUserImages';

/**
 * The string is split at single spaces, and each color serves as the key of its swatch, so a color
 * must not appear twice.
 */
const COVER_COLOR_OPTIONS = '#E3E2E0 #9B9A97 #64635F #37352F #FF9D9D #FFD166 #AEDFF7 #75D9A3 #A99AFF'.split(' ');

interface CoverPickerProps {
  userId: string;
  hasCover: boolean;
  /** Null removes the cover. */
  onChoose: (cover: PageCover | null) => void;
  onClose: () => void;
}

/**
 * The title is both the visible heading and the accessible name of the section, which lets screen
 * readers list the cards as regions.
 */
function Card({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.section} aria-label={title}>
      <h3>{title}</h3>
      {children}
    </section>
  );
}

function Colors({ onChoose }: { onChoose: (color: string) => void }) {
  // The raw value of the color input is kept here, and the normalized one is derived from it on
  // every render. If it cannot be normalized, the raw text is shown and Apply is disabled, so the
  // parent gets only normalized custom colors.
  const [custom, setCustom] = useState('#A11B20');
  const color = normalizeHexColor(custom);
  return (
    <div className={styles.colors}>
      {COVER_COLOR_OPTIONS.map((option) => (
        <button
          key={option}
          type="button"
          className={styles.swatch}
          style={{ backgroundColor: option }}
          aria-label={`Choose cover color ${option}`}
          onClick={() => onChoose(option)}
        />
      ))}
      <div className={styles.custom}>
        Custom
        <input
          type="color"
          aria-label="Custom cover color"
          value={custom}
          onChange={(event) => setCustom(event.target.value)}
        />
        <code>{color ?? custom}</code>
        <Button
          variant="outline"
          size="sm"
          aria-label="Apply custom color"
          disabled={!color}
          onClick={() => color && onChoose(color)}
        >
          Apply
        </Button>
      </div>
    </div>
  );
}

function ImageLink({ onChoose }: { onChoose: (address: string) => void }) {
  const [text, setText] = useState('');
  // The address is worked out anew on each keystroke instead of being stored beside the text, so
  // the two cannot drift apart. An empty result disables the submit button, and browsers then also
  // ignore Enter in the field.
  const address = toSafeHttpUrl(text, { allowProtocolLess: true });
  return (
    <form
      className={styles.row}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        onChoose(address);
      }}
    >
      <Input
        aria-label="Image link"
        placeholder="Paste an image URL..."
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <Button type="submit" variant="outline" aria-label="Apply image link" disabled={!address}>
        Apply
      </Button>
    </form>
  );
}

export default function CoverPicker({ userId, hasCover, onChoose, onClose }: CoverPickerProps) {
  // The dialog is told to close before the choice is reported, so onChoose must not count on the
  // picker still being open. Null passes through unchanged and stands for removing the cover.
  const applyCoverChoice = (cover: PageCover | null) => {
    onClose();
    onChoose(cover);
  };
  // Gallery pictures and pasted links share this path and carry no attribution, unlike the
  // Openverse pictures below.
  const chooseImage = (value: string) => applyCoverChoice({ type: 'image', value });
  const images = useUserImages({
    part: 'cover',
    folder: COVER_IMAGES,
    userId,
    // The document comes in as an argument, so this function does not depend on the page's
    // onChoose callback.
    put: (document, value) => changeCover(document, { type: 'image', value }),
    onClose,
    logLine: 'Error uploading cover image:',
    message: 'Could not upload the image. Check your connection and try again.',
  });
  // The dialog is open for as long as it is mounted, so closing it is up to the parent, and only a
  // change to closed is passed on. An empty gallery reads as loading while the list is being
  // fetched and as having no saved covers afterwards. For an Openverse picture the attribution is
  // spread first, so that the type and value written after it win over any fields of the same
  // name.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent size="lg" isolated closeLabel="Close cover picker">
        <DialogTitle>{hasCover ? 'Change cover' : 'Add cover'}</DialogTitle>
        <Card title="Colors">
          <Colors onChoose={(value) => applyCoverChoice({ type: 'color', value })} />
        </Card>
        <Card title="Gallery">
          {images.addresses.length === 0 && (
            <StateLine state={images.isListing ? 'loading' : 'empty'}>
              {images.isListing ? 'Loading...' : 'No saved covers'}
            </StateLine>
          )}
          <div className={styles.pictures}>
            {images.addresses.map((address, index) => (
              <Thumbnail
                key={address}
                address={address}
                label={`Use gallery image ${index + 1} as cover`}
                onClick={() => chooseImage(address)}
              />
            ))}
          </div>
        </Card>
        <Card title="Recommended">
          <OpenverseImages
            onChoose={(image) =>
              applyCoverChoice({ ...buildCoverAttribution(image), type: 'image', value: image.imageUrl })
            }
          />
        </Card>
        <Card title="Upload">
          <div className={styles.row}>
            <FileButton accept="image/*" disabled={images.isUploading} onFile={images.upload}>
              {images.isUploading && <Spinner />} {images.isUploading ? 'Uploading...' : 'Upload image'}
            </FileButton>
            {images.error && (
              <span role="alert" className={styles.error}>
                {images.error}
              </span>
            )}
          </div>
        </Card>
        <Card title="Link">
          <ImageLink onChoose={chooseImage} />
        </Card>
        {hasCover && (
          <DialogFooter>
            <Button variant="outline" onClick={() => applyCoverChoice(null)}>
              Remove cover
            </Button>
          </DialogFooter>
        )}
      </DialogContent>
    </Dialog>
  );
}
