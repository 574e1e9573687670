import * as z from 'zod';

const size = z.number().min(0).max(100_000);

/** Where the page wants the guest, in its own pixels. */
export const canvasPlacementSchema = z.object({
  bounds: z.object({ x: size, y: size, width: size, height: size }),
  visible: z.boolean(),
});
export type CanvasPlacement = z.infer<typeof canvasPlacementSchema>;

/** How the partner's application shall look. */
export const canvasPresentationSchema = z.object({
  theme: z.enum(['light', 'dark']),
  locale: z.string().min(1).max(35),
});
export type CanvasPresentation = z.infer<typeof canvasPresentationSchema>;

/** A still picture of the guest, which stands in for it while it is frozen. */
export interface CanvasSnapshot {
  id: string;
  epoch: number;
  width: number;
  height: number;
  layers: {
    id: string;
    /** A PNG as a data address. */
    src: string;
    x: number;
    y: number;
    width: number;
    height: number;
  }[];
}

export type CanvasGuestEvent =
  /** The partner's application can be seen. */
  | { type: 'ready' }
  /** The address could not be loaded. */
  | { type: 'failed' }
  /** Whether the page shall draw the guest. */
  | { type: 'visibility'; isVisible: boolean }
  /** The last event. */
  | { type: 'released' };
