import type { Bounds, Screen } from '#platform/shell/api.ts';

/** Limits a value to a range. The lower limit wins if the range is empty. */
export function clamp(value: number, low: number, high: number): number {
  return Math.max(low, Math.min(value, high));
}

/** Returns the screen that shows most of the rectangle, or the nearest one if none shows any of it. */
export function findMatchingScreen<Item extends Pick<Screen, 'bounds'>>(
  screens: readonly Item[],
  rectangle: Bounds,
): Item | undefined {
  const score = ({ bounds }: Item): number => {
    const width = overlap(rectangle.x, rectangle.width, bounds.x, bounds.width);
    const height = overlap(rectangle.y, rectangle.height, bounds.y, bounds.height);
    // A negative overlap is the distance.
    return width > 0 && height > 0 ? width * height : Math.min(width, 0) + Math.min(height, 0);
  };
  return [...screens].sort((a, b) => score(b) - score(a))[0];
}

/** Moves a rectangle so that it lies inside the area, as far as it fits. */
export function moveInside(rectangle: Bounds, area: Bounds): Bounds {
  const { width, height } = rectangle;
  return {
    x: clamp(rectangle.x, area.x, area.x + area.width - width),
    y: clamp(rectangle.y, area.y, area.y + area.height - height),
    width,
    height,
  };
}

function overlap(start: number, length: number, otherStart: number, otherLength: number): number {
  return Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart);
}
