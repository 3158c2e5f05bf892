export interface Size {
  width: number;
  height: number;
}

export interface Point {
  x: number;
  y: number;
}

export function screenSizeOf(screen: MediaStream | null): Size {
  const { width, height } = screen?.getVideoTracks()[0]?.getSettings() ?? {};
  return { width: width || 1920, height: height || 1080 };
}

/** The screen scaled down to fit 800 by 450 pixels. */
export function previewSizeOf({ width, height }: Size): Size & { scale: number } {
  const scale = Math.min(1, 800 / width, 450 / height);
  return { width: width * scale, height: height * scale, scale };
}

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value));

/** The overlay's corner, kept inside the preview and on a grid of `step` pixels (0 for none). */
export function placeOverlay(corner: Point, overlay: Size, preview: Size, step: number): Point {
  const place = (value: number, room: number) => {
    const inside = clamp(value, 0, room);
    return step > 0 ? Math.round(inside / step) * step : inside;
  };
  return { x: place(corner.x, preview.width - overlay.width), y: place(corner.y, preview.height - overlay.height) };
}

export const RESIZE_HANDLES = ['nw', 'ne', 'sw', 'se', 'n', 's', 'e', 'w'] as const;
export type ResizeHandle = (typeof RESIZE_HANDLES)[number];

/** The camera's size after a handle has moved sideways, all in screen pixels. The upper and lower handles change nothing. */
export function resizeOverlay(start: Size, handle: ResizeHandle, dx: number): Size {
  if (handle === 'n' || handle === 's') return start;
  const width = Math.round(clamp(start.width + (handle.includes('e') ? dx : -dx), 60, 300));
  return { width, height: Math.round((width * 3) / 4) };
}
