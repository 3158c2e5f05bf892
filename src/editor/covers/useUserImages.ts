import { useQuery } from '@tanstack/react-query';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { getImageErrorMessage } from '../../data/blocks/imageStorage';
import { listUserImages, uploadUserImage } from '../../data/blocks/userImages';
import { logged } from '../../data/logged';
import { useUpload } from '../media/useUpload';

/** A picker's uploaded images, listed anew at each opening, and the upload of one more. */
export function useUserImages(
  folder: Parameters<typeof listUserImages>[0],
  userId: string,
  onUploaded: (address: string) => void,
  { logLine, message }: { logLine: string; message: string },
) {
  const { data, isPending } = useQuery({
    queryKey: ['user-images', folder.bucket, userId],
    queryFn: () => logged('Error listing uploaded images:', () => listUserImages(folder, userId)),
    select: (images) => images.map(({ url }) => url),
    ...READ_ONCE,
  });
  const upload = useUpload(async (file) => onUploaded(await uploadUserImage(folder, userId, file)), {
    logLine,
    describe: (error) => getImageErrorMessage(error, message),
  });
  return { addresses: data ?? [], isListing: isPending, ...upload };
}
