import * as z from 'zod';

/** Text that the user selected in a file and wants to add to a task in another window. */
export const fileSelectionRequestSchema = z.object({
  chatId: z.string().nullable(),
  /** The selection in the form of a "file-selection" mention. */
  payload: z.string().max(400_000),
});

export type FileSelectionRequest = z.infer<typeof fileSelectionRequestSchema>;

export const fileSelectionCommitSchema = z.object({ ticketId: z.string() });

/** Names the page load and the composer within it that a selection is meant for. */
export const fileSelectionTargetSchema = z.object({
  destinationIncarnation: z.string(),
  targetLease: z.string(),
});

export type FileSelectionTarget = z.infer<typeof fileSelectionTargetSchema>;

export const fileSelectionClaimSchema = fileSelectionTargetSchema.extend({ ticketId: z.string() });

export type FileSelectionClaim = z.infer<typeof fileSelectionClaimSchema>;

/** The destination's answer: it offers a composer, or says whether the composer took the selection. */
export const fileSelectionResponseSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('target'),
    ticketId: z.string(),
    target: fileSelectionTargetSchema.nullable(),
  }),
  z.object({ type: z.literal('receipt'), ticketId: z.string(), isAccepted: z.boolean() }),
]);

export type FileSelectionResponse = z.infer<typeof fileSelectionResponseSchema>;

export type FileSelectionOutcome = FileSelectionRequest &
  (
    | { status: 'ready'; ticketId: string }
    | { status: 'accepted' }
    | { status: 'rejected'; reason: string }
    | { status: 'unconfirmed'; reason: 'receipt-unavailable' }
  );

/** What the main process tells the destination. */
export type FileSelectionMessage =
  | { type: 'prepare'; ticketId: string; chatId: string | null }
  | ({ type: 'commit'; ticketId: string; payload: string } & FileSelectionTarget)
  | { type: 'cancel'; ticketId: string };

/** A page's report about how fast it reacts. */
export const desktopPerformanceReportSchema = z.object({
  kind: z.enum(['ready', 'heartbeat', 'interaction']),
  generation: z.int().nonnegative(),
  durationMs: z.number().nonnegative().optional(),
  heapUsed: z.number().nonnegative().optional(),
  heapLimit: z.number().nonnegative().optional(),
});

export type DesktopPerformanceReport = z.infer<typeof desktopPerformanceReportSchema>;
