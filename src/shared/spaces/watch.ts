import * as z from 'zod/mini';
import type { SpaceMessage } from './conversation.ts';

/** What a change of the collaboration can concern. A watch reads again what it shows when one of its scopes has changed. */
export const WATCH_SCOPES = [
  'messages',
  'cards',
  'status',
  'operations',
  'attention',
  'members',
] as const;
export type WatchScope = (typeof WATCH_SCOPES)[number];

/** The connection to the spaces of one identity. Everything that a page reads or sends names its context. */
export interface CollaborationStatus {
  /** Null while nobody can use the spaces. */
  contextId: string | null;
  phase: 'ready' | 'authenticating' | 'disabled';
  /** False while changes do not arrive by themselves and are asked for instead. */
  isLive: boolean;
}

/** Tells a page that it shows something old. */
export interface WatchNotice {
  contextId: string;
  subscriptionId: string;
  revision: number;
  scopes: readonly string[];
  fullRefresh: boolean;
  /** The conversations that have changed. Absent if it may be any. */
  conversationIds?: readonly string[];
}

/** Which messages of a conversation a watch shows. */
export const watchScopeSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('all') }),
  z.object({ kind: z.literal('thread'), threadId: z.string().check(z.minLength(1)) }),
]);
export type ConversationScope = z.infer<typeof watchScopeSchema>;

/** A message that is on its way from this computer. */
export interface OutgoingSpaceMessage {
  commandId: string;
  conversationId: string;
  text: string;
  files: SpaceMessage['files'];
  replyTo: string | null;
  isForAssistant: boolean;
  /**
   * - `sending`: it is being delivered.
   * - `unknown`: no answer has arrived, so it may be there already. The outbox asks until it knows.
   * - `failed`: it was not delivered. The user can send it again or discard it.
   * - `sent`: it has arrived, and comes with the next reading of the conversation.
   */
  status: 'sending' | 'unknown' | 'failed' | 'sent';
  /** The message that it has become. */
  messageId?: string;
  /** Why it has failed. */
  code?: string;
  /** Milliseconds since the epoch. */
  createdAt: number;
}

/** Returns one invalidation for both. What it does not recognise may concern everything. */
export function mergeWatchInvalidation(
  pending: WatchNotice | undefined,
  notice: WatchNotice,
): WatchNotice {
  const { contextId, subscriptionId, revision, scopes, fullRefresh } = notice;
  const isRecognised =
    Array.isArray(scopes) &&
    scopes.length > 0 &&
    scopes.every((scope) => WATCH_SCOPES.includes(scope as WatchScope)) &&
    typeof fullRefresh === 'boolean';
  const isSameSource =
    pending?.contextId === contextId && pending.subscriptionId === subscriptionId;
  const known = isSameSource ? pending.scopes : [];
  const conversationIds = mergeConversations(pending, notice);
  return {
    contextId,
    subscriptionId,
    revision,
    scopes: [...new Set([...known, ...(isRecognised ? scopes : WATCH_SCOPES)])],
    fullRefresh:
      !isRecognised ||
      fullRefresh ||
      (pending !== undefined && (!isSameSource || pending.fullRefresh)),
    ...(conversationIds && { conversationIds }),
  };
}

/** Returns undefined if any conversation may have changed. */
function mergeConversations(
  pending: WatchNotice | undefined,
  { conversationIds }: WatchNotice,
): readonly string[] | undefined {
  if (!pending || !conversationIds) return conversationIds;
  return pending.conversationIds && [...new Set([...pending.conversationIds, ...conversationIds])];
}
