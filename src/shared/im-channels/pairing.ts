import * as z from 'zod';
import type { ConversationType } from './channels.ts';

/** Somebody who wrote to the agent without being paired. */
export interface PendingPairingRequest {
  channelId: string;
  conversationId: string;
  conversationType: ConversationType;
  /** The name of the group, or else of the sender. */
  conversationName: string;
  senderName: string;
  senderId: string;
  senderStaffId?: string;
  /** The beginning of the message. */
  messageContent: string;
  /** In milliseconds. */
  timestamp: number;
  /** Stands for the sender or the group when they are paired. */
  bindingKey: string;
  bindingKeyKind: string;
}

/** A request as pages show it, with the state that they have seen. */
export interface PairingRequestEntry extends PendingPairingRequest {
  requestId: string;
  requestRevision: number;
  requestTimestamp: number;
}

/** A sender or group that may write to the agent. */
export interface PairingEntry {
  id: string;
  channelId: string;
  /** Stands for the sender or the group. */
  bindingKey: string;
  conversationType: ConversationType;
  /** On most platforms, people choose it themselves. */
  subjectName: string;
  /** The beginning of what the person has written last, by which users recognise their own account. */
  latestWords?: string;
  createdAt: Date;
  /** False for somebody who may write only because the channel answers everybody. */
  isPaired: boolean;
  /** Whether the user has marked the account as their own. */
  isOwnAccount: boolean;
}

const id = z.string().min(1);

export const channelSchema = z.object({ channelId: id });

export const pairingDecisionSchema = z.object({
  channelId: id,
  bindingKey: id,
  requestId: id,
  requestRevision: z.int(),
});

export const pairingSchema = z.object({ pairingId: id });

export const ownAccountSchema = z.object({ channelId: id, bindingKey: id, isOwn: z.boolean() });
