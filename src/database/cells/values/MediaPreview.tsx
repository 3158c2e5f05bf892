import { useEffect, useState } from 'react';
import { embedFrame } from '../../../core/links/embedFrame';
import { useMediaAddress } from '../../../data/blocks/useMediaAddress';
import { cx } from '../../../kit';
import type { MediaItem } from '../../../shared/databaseTypes';
import styles from './media.module.css';

interface MediaPreviewProps {
  item: MediaItem;
  /** Large, with controls, instead of a card's small picture. */
  isFull?: boolean;
}

const Box = ({ children, isState }: { children: string; isState?: boolean }) => (
  <span className={cx(styles.box, isState && styles.state)} data-mark={children} />
);

/** What a media item looks like. */
export function MediaPreview({ item, isFull = false }: MediaPreviewProps) {
  const { media_type: type, name } = item;
  const needsAddress = type === 'image' || type === 'video' || (isFull && (type === 'audio' || type === 'pdf'));
  const found = useMediaAddress(needsAddress ? (item.preview_url ?? item.url) : null);
  if (found?.state === 'waiting') return <Box isState>Loading...</Box>;
  if (found?.state === 'failed') return <Box isState>Not available</Box>;

  const address = found?.address;
  if (type === 'image' && address) return <img src={address} alt={`${name} preview`} loading="lazy" />;
  if (type === 'video' && address) {
    // biome-ignore lint/a11y/useMediaCaption: the file is all there is
    return <video src={address} controls={isFull} preload="metadata" aria-label={`${name} video preview`} />;
  }
  if (type === 'audio' && (item.preview_url || item.url)) {
    return (
      <>
        <Box>Audio</Box>
        {/* biome-ignore lint/a11y/useMediaCaption: the file is all there is */}
        {isFull && <audio src={address} controls aria-label={`${name} audio preview`} />}
      </>
    );
  }
  if (type === 'embed' && (item.embed_url || item.url)) {
    const frame = isFull ? embedFrame(item.embed_url ?? item.url) : null;
    return frame ? <iframe {...frame} title={`${name} embed`} allow="fullscreen" /> : <Box>Embed</Box>;
  }
  if (type === 'pdf' && (item.preview_url || item.url)) {
    return isFull && address ? <PdfFrame address={address} name={name} /> : <Box>PDF</Box>;
  }
  return <Box>File</Box>;
}

/**
 * Browsers show no PDF in a sandboxed frame. So what we can read is handed to the frame as a PDF, whatever it says it is;
 * the rest comes from another site and cannot reach into ours.
 */
function PdfFrame({ address, name }: { address: string; name: string }) {
  const [src, setSrc] = useState<string | null>(null);
  useEffect(() => {
    const isOwn = new URL(address).origin === window.location.origin;
    let objectAddress = '';
    let isCurrent = true;
    fetch(address)
      .then((reply) => (reply.ok ? reply.blob() : Promise.reject(new Error(reply.statusText))))
      .then((file) => {
        objectAddress = URL.createObjectURL(new Blob([file], { type: 'application/pdf' }));
        if (isCurrent) setSrc(objectAddress);
        else URL.revokeObjectURL(objectAddress);
      })
      .catch(() => isCurrent && setSrc(isOwn ? '' : address));
    return () => {
      isCurrent = false;
      if (objectAddress) URL.revokeObjectURL(objectAddress);
    };
  }, [address]);
  if (src === null) return <Box>Loading...</Box>;
  return src ? <iframe src={src} title={`${name} preview`} /> : <Box>Not available</Box>;
}
