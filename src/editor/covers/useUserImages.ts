/*
 * Gives an icon or cover picker the addresses of a user's uploaded images and a way to upload
 * another. The list comes from a query keyed by bucket and user; the upload runs through
 * usePageUpload, which is told how to read the page's present value, send the file and put the new
 * address into the document.
 */
import { useQuery } from '@tanstack/react-query';
import { watchWaiting } from '../../core/app/historyNavigation';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { getImageErrorMessage } from '../../data/blocks/imageStorage';
import { listUserImages, uploadUserImage } from '../../data/blocks/userImages';
import { logged } from '../../data/logged';
import type { PageDocument } from '../../data/pages/pageDocument';
import { readCover } from '../../shared/coverRules';
import { findPageIcon } from '../../shared/pageIcons';
import { usePageUpload } from '../media/usePageUpload';

interface PickedPart {
  part: 'icon' | 'cover';
  folder: Parameters<typeof listUserImages>[0];
  userId: string;
  put: (document: PageDocument, address: string) => void;
  /** The picker has done its work. */
  onClose: () => void;
  logLine: string;
  message: string;
}

/** A picker's uploaded images, listed anew at each opening, and the upload of one more. */
export function useUserImages({ part, folder, userId, put, onClose, logLine, message }: PickedPart) {
  const { data, isPending } = useQuery({
    queryKey: ['user-images', folder.bucket, userId],
    queryFn: () => logged('Error listing uploaded images:', () => listUserImages(folder, userId)),
    select: (images) => images.map(({ url }) => url),
    ...READ_ONCE,
  });
  const upload = usePageUpload({
    part,
    // Reads the same part of the page that put will write, the icon or the cover.
    read: ({ page }) => (part === 'icon' ? findPageIcon(page) : readCover(page)),
    async send(file) {
      // The watch starts before the upload and is asked after it. The image is put into the
      // document in either case, but the picker is closed only if the watch still answers true.
      const isWaiting = watchWaiting();
      return { address: await uploadUserImage(folder, userId, file), isWaiting };
    },
    put(document, { address, isWaiting }) {
      put(document, address);
      if (isWaiting()) onClose();
    },
    logLine,
    describe: (error) => getImageErrorMessage(error, message),
  });
  // The list is empty while it loads, so isListing is what tells that apart from a user without
  // images.
  return { addresses: data ?? [], isListing: isPending, ...upload };
}
