import * as z from 'zod';
import type { Bounds } from '#platform/shell/api.ts';

const minimumWidth = 320;
const minimumHeight = 240;

/** How a HarmonyOS device is folded, and its displays. */
export const foldSnapshotSchema = z.looseObject({
  foldable: z.boolean(),
  primaryDisplayId: z.int(),
  displays: z.array(
    z.looseObject({
      id: z.int(),
      width: z.number(),
      height: z.number(),
      /** The area that windows may use. */
      availArea: z.looseObject({
        left: z.number(),
        top: z.number(),
        width: z.number(),
        height: z.number(),
      }),
    }),
  ),
  creaseRects: z.array(z.looseObject({ width: z.number(), height: z.number() })),
});

export type FoldSnapshot = z.infer<typeof foldSnapshotSchema>;

export interface SplitPlacement {
  upperDisplayId: number;
  lowerDisplayId: number;
  upperBounds: Bounds;
  lowerBounds: Bounds;
  /** The height of the fold between the displays, in whole pixels. */
  seamHeight: number;
}

/** Returns where two windows go on a device that is held with one display above the other, or null. */
export function resolveLowerHalfSplitPlacement(snapshot: FoldSnapshot): SplitPlacement | null {
  const creases = snapshot.creaseRects.filter(hasArea);
  const usable = snapshot.displays.filter(({ availArea }) => hasArea(availArea));
  if (usable.length !== 2 || creases.length === 0 || !snapshot.foldable) return null;
  const upper = usable.find(({ id }) => id === snapshot.primaryDisplayId);
  const lower = usable.find(({ id }) => id !== snapshot.primaryDisplayId);
  if (!upper || !lower || Math.abs(upper.width - lower.width) > 1) return null;
  const upperBounds = toBounds(upper.availArea);
  const lowerBounds = toBounds(lower.availArea);
  if (lower.availArea.top === 0) lowerBounds.height = lower.height;
  if (!isLargeEnough(upperBounds) || !isLargeEnough(lowerBounds)) return null;
  const seamHeight = Math.max(0, ...creases.map(({ height }) => Math.round(height)));
  return {
    upperDisplayId: upper.id,
    lowerDisplayId: lower.id,
    upperBounds,
    lowerBounds,
    seamHeight,
  };
}

function hasArea({ width, height }: { width: number; height: number }): boolean {
  return width > 0 && height > 0;
}

function toBounds({ left, top, width, height }: FoldSnapshot['displays'][number]['availArea']) {
  return { x: left, y: top, width, height };
}

function isLargeEnough({ x, y, width, height }: Bounds): boolean {
  const isValid = [x, y, width, height].every(Number.isFinite);
  return isValid && width >= minimumWidth && height >= minimumHeight;
}
