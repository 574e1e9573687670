import { randomUUID } from 'node:crypto';
import { CodedError } from '#shared/errors.ts';
import type { CanvasSnapshot } from '#shared/partners/canvas.ts';
import { type CanvasLease, isSameRectangle, type LayeredView, type ViewGroup } from './lease.ts';

/** How long a view has to draw a picture that could not be taken at once. */
export const FRAME_CAPTURE_TIMEOUT_MS = 2000;

const noSurface = 'Current display surface not available for capture';

/**
 * Takes a still picture of the guest. Returns undefined for an epoch that is not newer than the last one, and if the guest
 * is hidden or has moved meanwhile.
 */
export async function captureFlickoGuest(
  lease: CanvasLease,
  epoch: number,
): Promise<CanvasSnapshot | undefined> {
  const { group } = lease;
  if (!group || !lease.placement?.visible || epoch <= lease.snapshotEpoch) return undefined;
  const id = randomUUID();
  lease.snapshotEpoch = epoch;
  lease.snapshotId = id;
  if (lease.frozen && lease.snapshot) {
    lease.snapshot = { ...lease.snapshot, id, epoch };
    return lease.snapshot;
  }
  const bounds = { ...group.bounds };
  const picture = await captureFlickoViewGroup(group);
  const isCurrent =
    lease.current() &&
    lease.snapshotId === id &&
    lease.placement.visible &&
    isSameRectangle(group.bounds, bounds);
  if (!isCurrent) return undefined;
  lease.snapshot = { id, epoch, ...picture };
  return lease.snapshot;
}

/** Throws "FLICKO_SNAPSHOT_EMPTY" if there is nothing to see. */
export async function captureFlickoViewGroup(
  group: ViewGroup,
): Promise<Omit<CanvasSnapshot, 'id' | 'epoch'>> {
  const { width, height } = group.bounds;
  const views = group.views.filter(({ isAlive, isVisible }) => isAlive && isVisible);
  if (width <= 0 || height <= 0 || views.length === 0) throw empty();
  const layers = await Promise.all(
    views.map(async (view) => {
      const image = await captureView(view);
      if (image.length === 0) throw empty();
      const src = `data:image/png;base64,${Buffer.from(image).toString('base64')}`;
      return { id: view.id, src, ...view.bounds };
    }),
  );
  return { width, height, layers };
}

const empty = () => new CodedError('FLICKO_SNAPSHOT_EMPTY');

async function captureView(view: LayeredView): Promise<Uint8Array> {
  try {
    return await view.capture();
  } catch (error) {
    const { isAlive, isVisible, bounds, onFrame } = view;
    const canFollow = isAlive && isVisible && onFrame && bounds.width > 0 && bounds.height > 0;
    const hasNoSurface = error instanceof Error && error.message === noSurface;
    if (!hasNoSurface || !canFollow) throw error;
    return captureCompositorFrame(view, error);
  }
}

const captures = new WeakMap<LayeredView, Promise<Uint8Array>>();

/** Waits for the next picture that the view draws. Throws the given error if none comes. */
export function captureCompositorFrame(view: LayeredView, error: Error): Promise<Uint8Array> {
  const known = captures.get(view);
  if (known) return known;
  const ends: (() => void)[] = [];
  const capture = new Promise<Uint8Array>((resolve, reject) => {
    const timer = setTimeout(() => reject(error), FRAME_CAPTURE_TIMEOUT_MS);
    ends.push(
      () => clearTimeout(timer),
      view.onDestroyed(() => reject(error)),
      view.onFrame!((png) => {
        // The subscription must not end while it reports.
        if (png.length > 0) setImmediate(() => resolve(png));
      }),
    );
  }).finally(() => {
    captures.delete(view);
    for (const end of ends) end();
  });
  captures.set(view, capture);
  return capture;
}
