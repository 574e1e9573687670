import * as z from 'zod';
import { parseExt } from '#main/lib/data/chats/ext.ts';
import type { ReplyTarget } from '../../replies/reply-records.ts';
import type { ChannelPluginDefinition, StoredChannelContext } from '../plugins/channel-plugin.ts';

const record = z.record(z.string(), z.unknown());

/** What a channel's chat keeps in its `ext`. The column also holds members of other areas. */
const imChatExtSchema = z.looseObject({
  channelPlatform: z.string().optional().catch(undefined),
  imConversationId: z.string().optional().catch(undefined),
  conversationType: z.enum(['direct', 'group']).optional().catch(undefined),
  /** The platform's id of the sender who opened the chat. */
  fromId: z.string().optional().catch(undefined),
  /** The name that the chat last took from its conversation. */
  subjectName: z.string().optional().catch(undefined),
  /** What the platform needs to reach the conversation again. */
  channelData: record.optional().catch(undefined),
  /** The message that `channelData` was last refreshed from. */
  imSourceMessageId: z.string().optional().catch(undefined),
  /** The task that answers in this conversation in place of the chat. */
  boundToChatId: z.string().min(1).optional().catch(undefined),
  boundAt: z.string().optional().catch(undefined),
  /** Set once the user has named the chat. It then no longer follows the conversation's name. */
  nameLockedByUser: z.boolean().optional().catch(undefined),
});

export type ImChatExt = z.infer<typeof imChatExtSchema>;

/** A channel's chat as the rest of the channels sees it. */
export interface ImChatSession {
  chatId: string;
  name: string | null;
  channelId: string;
  conversationId: string;
  conversationType: 'direct' | 'group';
  archived: boolean;
  boundToChatId: string | null;
  storedContext: StoredChannelContext;
}

export function parseImChatExt(ext: string | null): ImChatExt {
  return imChatExtSchema.parse(parseExt(ext));
}

export function toStoredContext(ext: ImChatExt): StoredChannelContext {
  const { channelPlatform = '', imConversationId = '', conversationType, fromId } = ext;
  const { subjectName, channelData } = ext;
  return {
    channelPlatform,
    imConversationId,
    conversationType,
    fromId,
    subjectName,
    channelData,
  };
}

/** Returns the address of the chat's conversation, as far as the platform can rebuild it. */
export function toReplyTarget(
  { channelId, conversationId, conversationType, storedContext }: ImChatSession,
  plugin: Pick<ChannelPluginDefinition, 'buildReplyContextFromExt'> | null,
): ReplyTarget {
  const opaqueRoute = plugin?.buildReplyContextFromExt?.(storedContext);
  return { channelId, conversationId, conversationType, opaqueRoute };
}
