import * as z from 'zod';
import type { HARMONY_SHARE_IPC } from './channels.ts';

/** A file that another device sends. */
export const harmonySharedFileSchema = z.looseObject({
  name: z.string(),
  path: z.string().min(1),
  size: z.int().nonnegative(),
});

export type HarmonySharedFile = z.infer<typeof harmonySharedFileSchema>;

export interface HarmonyReceivedTransfer {
  transferId: string;
  files: HarmonySharedFile[];
}

export const harmonyOutgoingRequestSchema = z.object({
  title: z.string().max(200).optional(),
  /** The paths of the files to send. */
  files: z.array(z.string().min(1)).min(1).max(100),
});

export type HarmonyOutgoingRequest = z.infer<typeof harmonyOutgoingRequestSchema>;

export const harmonyAcknowledgementSchema = z.object({
  transferId: z.string(),
  /** Whether the page has taken the files. Refused files are deleted. */
  isAccepted: z.boolean(),
});

export type HarmonyAcknowledgement = z.infer<typeof harmonyAcknowledgementSchema>;

export type HarmonyShareSupport = { supported: true } | { supported: false; reason: string };

export type HarmonyOutgoingResult = { ok: true; transferId: string } | { ok: false; error: string };

export type HarmonyShareEvent =
  /** The page can take the files now. */
  | { type: 'received'; transferId: string }
  | { type: 'receive-failed'; transferId: string; reason: string }
  /** The files are no longer offered to other devices. */
  | { type: 'outgoing-expired'; transferId: string };

export interface HarmonyShareRequests {
  [HARMONY_SHARE_IPC.INITIALIZE]: () => HarmonyShareSupport;
  [HARMONY_SHARE_IPC.TAKE_PENDING]: () => HarmonyReceivedTransfer[];
  [HARMONY_SHARE_IPC.PREPARE_OUTGOING]: (request: HarmonyOutgoingRequest) => HarmonyOutgoingResult;
  [HARMONY_SHARE_IPC.CLEAR_OUTGOING]: (transferId: string) => boolean;
  [HARMONY_SHARE_IPC.ACKNOWLEDGE_RECEIVED]: (request: HarmonyAcknowledgement) => boolean;
}

export interface HarmonyShareEvents {
  [HARMONY_SHARE_IPC.EVENT]: HarmonyShareEvent;
}
