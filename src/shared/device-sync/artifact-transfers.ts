import * as z from 'zod';

/** Where a computer uploads a file that another device has asked for. */
export const ARTIFACT_TRANSFERS_PATH = '/api/v1/artifact-transfers';

const finalStates = ['SUCCEEDED', 'FAILED', 'CANCELLED', 'EXPIRED'] as const;

/** What the service says about a transfer after each step. */
export const transferStatusSchema = z.object({
  transferId: z.string(),
  sessionId: z.string(),
  state: z.enum(['STARTING', 'PREPARING', 'UPLOADING', 'COMPLETING', ...finalStates]),
  /** How many bytes each part but the last one has. */
  partSizeBytes: z.int().positive(),
});
export type TransferStatus = z.infer<typeof transferStatusSchema>;

export function isFinalTransferState(state: TransferStatus['state']): boolean {
  return finalStates.some((final) => final === state);
}
