import type { Dispose } from '#shared/async/disposable.ts';
import type { CanvasGuestEvent, CanvasPlacement, CanvasSnapshot } from '#shared/partners/canvas.ts';

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** One of the views that lie over each other in a group. */
export interface LayeredView {
  readonly id: string;
  readonly isAlive: boolean;
  readonly isVisible: boolean;
  readonly bounds: Rectangle;
  readonly zoomFactor: number;
  setBounds(bounds: Rectangle): void;
  setZoomFactor(factor: number): void;
  /** Returns a PNG, which is empty if nothing has been drawn. */
  capture(): Promise<Uint8Array>;
  /** Calls back with each picture that the view draws. It is absent where pictures cannot be followed. */
  readonly onFrame?: (listener: (png: Uint8Array) => void) => Dispose;
  readonly onDestroyed: (listener: () => void) => Dispose;
}

/** Views that are placed, shown and hidden together. */
export interface ViewGroup {
  readonly bounds: Rectangle;
  readonly views: readonly LayeredView[];
  setBounds(bounds: Rectangle): void;
  setVisible(isVisible: boolean): void;
}

/** The partner's side of one guest. */
export interface PartnerHostSession {
  revokeSession(): void | Promise<void>;
  destroy(): void | Promise<void>;
}

/** One guest of the partner's canvas, with everything that ends with it. */
export interface CanvasLease {
  readonly id: string;
  /** The page that shows the guest. */
  readonly owner: { readonly id: number; readonly zoomFactor: number };
  readonly window: {
    readonly isClosed: boolean;
    readonly contentSize: { readonly width: number; readonly height: number };
  };
  readonly partition: string;
  group?: ViewGroup;
  view?: LayeredView;
  host?: PartnerHostSession;
  placement?: CanvasPlacement;
  contentReady: boolean;
  frozen: boolean;
  snapshot?: CanvasSnapshot;
  /** The highest epoch that a capture was asked for. */
  snapshotEpoch: number;
  /** Names the capture that is under way or was taken last. Unset once the view has moved since. */
  snapshotId?: string;
  readonly abort: AbortController;
  timer?: NodeJS.Timeout;
  releases: (() => void)[];
  readonly listeners: Set<(event: CanvasGuestEvent) => void>;
  readonly current: () => boolean;
}

/** Moves the group to where the page wants it, and shows it there if it has something to show. */
export function applyPlacement(lease: CanvasLease): void {
  const { group, view, window, placement, owner } = lease;
  if (!group || !view || window.isClosed || !placement || !lease.current()) return;
  const { zoomFactor } = owner;
  const { width: maxX, height: maxY } = window.contentSize;
  const { bounds } = placement;
  const x = Math.min(maxX, Math.round(bounds.x * zoomFactor));
  const y = Math.min(maxY, Math.round(bounds.y * zoomFactor));
  const width = Math.max(0, Math.min(maxX - x, Math.round(bounds.width * zoomFactor)));
  const height = Math.max(0, Math.min(maxY - y, Math.round(bounds.height * zoomFactor)));

  const isShown =
    placement.visible && lease.contentReady && !lease.frozen && width > 0 && height > 0;
  // A hidden group lies outside, where it cannot take clicks.
  const next = isShown ? { x, y, width, height } : { x: maxX, y: maxY, width, height };
  if (!lease.frozen && !isSameRectangle(group.bounds, next)) lease.snapshotId = undefined;
  view.setBounds({ x: 0, y: 0, width, height });
  if (view.zoomFactor !== zoomFactor) {
    if (!lease.frozen) lease.snapshotId = undefined;
    view.setZoomFactor(zoomFactor);
  }
  if (!isShown) group.setVisible(false);
  group.setBounds(next);
  if (isShown) group.setVisible(true);
}

export function isSameRectangle(one: Rectangle, other: Rectangle): boolean {
  return (
    one.x === other.x &&
    one.y === other.y &&
    one.width === other.width &&
    one.height === other.height
  );
}
