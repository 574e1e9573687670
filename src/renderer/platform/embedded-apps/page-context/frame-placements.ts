import * as z from 'zod';

const maxPlacements = 3;

const rectangleSchema = z.object({
  left: z.number(),
  top: z.number(),
  width: z.number().nonnegative(),
  height: z.number().nonnegative(),
});

const placementSchema = z.object({
  frameId: z.string().trim().min(1),
  url: z
    .string()
    .trim()
    .regex(/^https?:/i),
  bounds: rectangleSchema,
  clipBounds: rectangleSchema,
  zoom: z.number().positive(),
});

/** Where a web page is shown in the window. */
export type FramePlacement = z.infer<typeof placementSchema>;

/** Returns the first valid placements of a list. */
export function readFramePlacements(value: unknown): FramePlacement[] {
  if (!Array.isArray(value)) return [];
  return value
    .flatMap((entry) => placementSchema.safeParse(entry).data ?? [])
    .slice(0, maxPlacements);
}
