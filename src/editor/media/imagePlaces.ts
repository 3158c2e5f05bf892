import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { findBlock, findBlockPlace } from '../../shared/blocks/blockTree';
import { generateUuid } from '../../shared/ids';
import type { EditorBlock } from '../../shared/records';
import type { Placement } from '../model/blockLists';

export interface ImagePlace {
  /** The block above or below the images, or the callout that takes them. */
  targetId: string | null;
  placement: Placement;
}

export interface HeldPlace extends ImagePlace {
  images: ReadonlyArray<{
    id: string;
    /** Width over height, where the browser could read it. */
    ratio: number | null;
  }>;
}

/**
 * Where images will stand that are still being uploaded, in the order in which they were asked for. Only this window knows
 * of these places, and they stay while no screen shows their page.
 */
const arriving = createStore<{ places: readonly HeldPlace[] }>(() => ({ places: [] }));

/** Keeps the room of images. Gives their place when they have arrived, as others may have come to stand there before. */
export function holdPlace(
  place: ImagePlace,
  ratios: ReadonlyArray<number | null>,
): (arrived: readonly EditorBlock[]) => ImagePlace {
  const images = ratios.map((ratio) => ({ id: generateUuid(), ratio }));
  arriving.setState(({ places }) => ({ places: [...places, { ...place, images }] }));
  return (arrived) => {
    const { places } = arriving.getState();
    const index = places.findIndex((one) => one.images === images);
    const own = places[index] ?? place;
    const isBeside = (one: HeldPlace) => one.targetId === own.targetId && one.placement === own.placement;
    // Whichever arrive first, all keep their order.
    const [below, above] = [arrived.at(-1)?.id, arrived[0]?.id];
    const follow = (one: HeldPlace, at: number): HeldPlace => {
      const targetId = own.placement === 'below' ? at > index && below : at < index && above;
      return targetId && isBeside(one) ? { ...one, targetId } : one;
    };
    arriving.setState({ places: places.map(follow).toSpliced(index, 1) });
    return own;
  };
}

/** Images whose line is taken out of the text stay where it was. No callout takes them for it. */
export function keepPlaces(before: EditorBlock[], blocks: EditorBlock[]): void {
  const isLeft = ({ id }: EditorBlock) => ![undefined, 'callout'].includes(findBlock(blocks, id)?.type);
  const move = (one: HeldPlace): HeldPlace => {
    const { block, siblings = [] } = findBlockPlace(before, one.targetId ?? '') ?? {};
    if (!block || block.type === 'callout' || findBlock(blocks, block.id)) return one;
    const at = siblings.indexOf(block);
    const above = siblings.slice(0, at).findLast(isLeft);
    const next = above ?? siblings.slice(at).find(isLeft);
    return next ? { ...one, targetId: next.id, placement: above ? 'below' : 'above' } : one;
  };
  arriving.setState(({ places }) => ({ places: places.map(move) }));
}

/** The places at this block; null for nearly every one. */
export function useArrivingImages(blockId: string): readonly HeldPlace[] | null {
  const places = useStore(arriving, (state) =>
    state.places.some(({ targetId }) => targetId === blockId) ? state.places : null,
  );
  return places?.filter(({ targetId }) => targetId === blockId) ?? null;
}
