import type { ConversationType } from '#shared/im-channels/channels.ts';
import type { ReplyContext } from '../reply-records.ts';

/** A conversation that is asked, and who may answer. */
export interface AskedConversation {
  subChatId: string;
  /** Identifies what waits for the answer. */
  toolUseId: string;
  channelId: string;
  conversationId: string;
  conversationType: ConversationType;
  replyContext?: ReplyContext;
  /** The platform's ids of the person who started the turn. In a group, nobody else can answer. */
  askerIds: readonly string[];
}

export interface PermissionRequest extends AskedConversation {
  toolName: string;
  toolInput: Record<string, unknown>;
  title: string;
  /** Says what will happen. */
  description: string;
  /** The complete command or call, without secrets. */
  commandDescription: string;
  /** How to answer in words. */
  instruction: string;
}

export function keyOf({
  channelId,
  conversationId,
}: Pick<AskedConversation, 'channelId' | 'conversationId'>): string {
  return JSON.stringify([channelId, conversationId]);
}

/** In a direct conversation, there is only one person who could answer. */
export function mayAnswer(
  { conversationType, askerIds }: AskedConversation,
  userIds: readonly (string | undefined)[],
): boolean {
  if (askerIds.length === 0) return conversationType === 'direct';
  return userIds.some((id) => id !== undefined && askerIds.includes(id));
}
