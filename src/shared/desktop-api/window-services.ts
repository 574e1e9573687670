import * as z from 'zod';

/** A page's report about how fast it reacts. */
export const desktopPerformanceReportSchema = z.object({
  kind: z.enum(['ready', 'heartbeat', 'interaction']),
  generation: z.int().nonnegative(),
  durationMs: z.number().nonnegative().optional(),
  heapUsed: z.number().nonnegative().optional(),
  heapLimit: z.number().nonnegative().optional(),
});

export type DesktopPerformanceReport = z.infer<typeof desktopPerformanceReportSchema>;
