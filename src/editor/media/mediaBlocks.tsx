/*
 * Maps each kind of media block to the component that draws it. The code of the audio and video
 * players is imported on demand, once their block has come near the viewport.
 */
import { type ComponentType, Suspense } from 'react';
import { lazyComponent } from '../../kit/lazyComponent';
import type { BlockSlotProps } from '../page/EditorContext';
import { EmbedBlock } from './EmbedBlock';
import { FileBlock } from './FileBlock';
import { ImageBlock } from './ImageBlock';
import styles from './media.module.css';
import { useIsNear } from './useIsNear';

const AudioBlock = lazyComponent(async () => ({ default: (await import('./AudioBlock')).AudioBlock }));
const VideoBlock = lazyComponent(async () => ({ default: (await import('./VideoBlock')).VideoBlock }));

/** A player loads near the viewport, and starts over when its block names another file. */
function whenNear(Player: ComponentType<BlockSlotProps>, placeClass: string | undefined) {
  return function PlayerBlock(props: BlockSlotProps) {
    const [isNear, ref] = useIsNear();
    // The same empty element is watched for nearness and fills in while the player's code loads.
    const place = <div ref={ref} className={placeClass} />;
    if (!isNear) return place;
    return (
      <Suspense fallback={place}>
        <Player key={props.data.filePath || props.data.url} {...props} />
      </Suspense>
    );
  };
}

/**
 * The wrappers are made once, here. Made during a render, they would be new component types each
 * time and restart the player.
 */
export const MEDIA_BLOCKS = {
  image: ImageBlock,
  file: FileBlock,
  embed: EmbedBlock,
  audio: whenNear(AudioBlock, styles.audioPlace),
  video: whenNear(VideoBlock, styles.videoPlace),
};
