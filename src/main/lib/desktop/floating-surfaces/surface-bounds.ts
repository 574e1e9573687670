import type { Bounds, Screens } from '#platform/shell/api.ts';
import { clamp, findMatchingScreen, moveInside } from '../screen-areas.ts';
import type { DeclaredSurface, SavedPosition, SurfaceAnchor } from './surface-records.ts';

/** How much of the work area stays between an anchor and its edge. */
const ANCHOR_EDGE_MARGIN = 24;
const DEFAULT_WINDOW_MARGIN = 24;

export interface Display {
  id: string;
  workArea: Bounds;
}

export interface DisplayService {
  getDisplayMatching: (rectangle: Bounds) => Promise<Display>;
  getDisplayById: (id: string) => Promise<Display | undefined>;
  getPrimaryDisplay: () => Promise<Display>;
  getCursorScreenPoint?: () => Promise<{ x: number; y: number } | undefined>;
}

/** Adapts the shell's screens. A screen has no id of its own, so its place among the others names it. */
export function createDisplayService(screens: Screens): DisplayService {
  const read = async () => {
    const all = await screens.all();
    if (all.length === 0) throw new Error('The screens are unknown');
    return all.map((screen) => ({ ...screen, id: Object.values(screen.bounds).join(',') }));
  };
  return {
    getDisplayMatching: async (rectangle) => findMatchingScreen(await read(), rectangle)!,
    getDisplayById: async (id) => (await read()).find((screen) => screen.id === id),
    async getPrimaryDisplay() {
      const all = await read();
      return all.find(({ isPrimary }) => isPrimary) ?? all[0]!;
    },
    getCursorScreenPoint: () => screens.pointer(),
  };
}

/**
 * Keeps a rectangle on the screen. With an anchor only the anchor's point stays inside the work area, and the rest may
 * extend past it.
 */
export function clampBounds(
  rectangle: Bounds,
  area: Bounds,
  anchor?: SurfaceAnchor,
): Readonly<Bounds> {
  const width = Math.min(rectangle.width, area.width);
  const height = Math.min(rectangle.height, area.height);
  if (!anchor) return Object.freeze(moveInside({ ...rectangle, width, height }, area));
  const offsetX = width - clamp(anchor.right, 0, width - 1);
  const offsetY = height - clamp(anchor.bottom, 0, height - 1);
  const marginX = Math.min(ANCHOR_EDGE_MARGIN, area.width / 2);
  const marginY = Math.min(ANCHOR_EDGE_MARGIN, area.height / 2);
  const [left, right] = [area.x + marginX, area.x + area.width - marginX];
  const [top, bottom] = [area.y + marginY, area.y + area.height - marginY];
  return Object.freeze({
    x: Math.round(clamp(rectangle.x + offsetX, left, right) - offsetX),
    y: Math.round(clamp(rectangle.y + offsetY, top, bottom) - offsetY),
    width,
    height,
  });
}

/** Places a surface where the user left it, or at the bottom right of the primary screen. */
export async function placeSurface(
  { size }: DeclaredSurface,
  saved: SavedPosition | undefined,
  displays: DisplayService,
): Promise<{ bounds: Readonly<Bounds>; anchor: SurfaceAnchor | undefined }> {
  const savedDisplay = saved && (await displays.getDisplayById(saved.displayId));
  const { workArea } = savedDisplay ?? (await displays.getPrimaryDisplay());
  const width = Math.min(size.initial.width, workArea.width);
  const height = Math.min(size.initial.height, workArea.height);
  const anchor = saved?.anchor;
  const corner = anchor
    ? {
        x: anchor.screenX - width + clamp(anchor.right, 0, width - 1),
        y: anchor.screenY - height + clamp(anchor.bottom, 0, height - 1),
      }
    : (saved ?? {
        x: workArea.x + workArea.width - width - DEFAULT_WINDOW_MARGIN,
        y: workArea.y + workArea.height - height - DEFAULT_WINDOW_MARGIN,
      });
  const rectangle = { x: corner.x, y: corner.y, width, height };
  return { bounds: clampBounds(rectangle, workArea, anchor), anchor };
}

/** Returns the rectangle with a new size and the same bottom right corner. */
export function resizeFromCorner(
  { x, y, width, height }: Bounds,
  size: { width: number; height: number },
): Bounds {
  return { x: x + width - size.width, y: y + height - size.height, ...size };
}
