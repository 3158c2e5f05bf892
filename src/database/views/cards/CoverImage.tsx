/*
 * Turns a url into an address through `useMediaAddress`, then draws the fallback, an empty box
 * that keeps the class while the address is awaited, or the image.
 */
import { type ReactNode, useState } from 'react';
import { useMediaAddress } from '../../../data/blocks/useMediaAddress';

interface CoverImageProps {
  url: string | null;
  alt: string;
  className?: string;
  /** Shown when there is no image, or it cannot be loaded. */
  fallback?: ReactNode;
}

export function CoverImage({ url, alt, className, fallback = null }: CoverImageProps) {
  const media = useMediaAddress(url);
  // Keeps the url that failed instead of a flag, so another `url` is tried at once without a
  // reset. With no url both are null, which gives the fallback as well.
  const [brokenUrl, setBrokenUrl] = useState<string | null>(null);
  if (!media || media.state === 'failed' || brokenUrl === url) return fallback;
  if (media.state === 'waiting') return <div className={className} />;
  return (
    <img
      className={className}
      src={media.address}
      alt={alt}
      loading="lazy"
      draggable={false}
      referrerPolicy="no-referrer"
      onError={() => setBrokenUrl(url)}
    />
  );
}
