/*
 * Plays a live stream in a video element. `srcObject` is set in an effect, because React has no
 * attribute for it.
 */
import { type ComponentProps, useEffect, useRef } from 'react';

/** Shows a live stream, without its sound. */
export function StreamVideo({ stream, ...props }: ComponentProps<'video'> & { stream: MediaStream }) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    if (video.current) video.current.srcObject = stream;
  }, [stream]);
  return <video ref={video} muted autoPlay playsInline {...props} />;
}
