export interface Size {
  width: number;
  height: number;
}

/** The part of a DOMRect that placement reads. */
export interface AnchorBox {
  top: number;
  bottom: number;
  left: number;
  right: number;
}

export interface PlacementOptions {
  /** Free pixels kept to each edge of the visible part. */
  margin?: number;
  /** Pixels between anchor and popover. */
  gap?: number;
  /** The side taken while it offers `enough` room, or no less than the other side. */
  side?: 'below' | 'above';
  /** Room that suffices on the preferred side; the popover's own (limited) height unless said otherwise. */
  enough?: number;
  /** Which edges line up. */
  align?: 'start' | 'center' | 'end';
  maxWidth?: number;
  maxHeight?: number;
  /** The height limit never falls below this, however little room there is. */
  minHeight?: number;
}

export interface Placement {
  side: 'below' | 'above';
  top: number;
  left: number;
  maxWidth: number;
  maxHeight: number;
}

const clamp = (value: number, low: number, high: number) => Math.max(low, Math.min(value, high));

/** Where a popover of a given size goes beside its anchor, in window coordinates, so that it stays in the visible part. */
export function placePopover(
  anchor: AnchorBox,
  size: Size,
  { top: start = 0, ...visible }: Size & { top?: number },
  {
    margin = 8,
    gap = 4,
    side: preferred = 'below',
    enough,
    align = 'start',
    maxWidth = Number.POSITIVE_INFINITY,
    maxHeight = Number.POSITIVE_INFINITY,
    minHeight = 0,
  }: PlacementOptions = {},
): Placement {
  const widthLimit = Math.min(maxWidth, Math.max(0, visible.width - 2 * margin));
  const width = Math.min(size.width, widthLimit);

  const end = start + visible.height;
  const room = {
    below: Math.max(0, end - anchor.bottom - gap - margin),
    above: Math.max(0, anchor.top - start - gap - margin),
  };
  const other = preferred === 'below' ? 'above' : 'below';
  const needed = enough ?? Math.min(size.height, maxHeight);
  const side = room[preferred] >= needed || room[preferred] >= room[other] ? preferred : other;

  const windowLimit = Math.max(0, visible.height - 2 * margin);
  const heightLimit = Math.min(clamp(room[side], minHeight, Math.max(minHeight, maxHeight)), windowLimit);
  const height = Math.min(size.height, heightLimit);

  const top = side === 'below' ? anchor.bottom + gap : anchor.top - gap - height;
  const left = {
    start: anchor.left,
    center: (anchor.left + anchor.right - width) / 2,
    end: anchor.right - width,
  }[align];

  return {
    side,
    // The near edge wins when the window is smaller than the popover.
    top: Math.max(start + margin, Math.min(top, end - margin - height)),
    left: Math.max(margin, Math.min(left, visible.width - margin - width)),
    maxWidth: widthLimit,
    maxHeight: heightLimit,
  };
}
