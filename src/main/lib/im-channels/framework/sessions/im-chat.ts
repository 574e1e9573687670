import * as z from 'zod';
import { channelFields } from '#main/lib/data/chats/core/chat-fields.ts';
import {
  ChatFields,
  defineChatField,
  type FieldValues,
} from '#main/lib/data/chats/core/define-chat-field.ts';
import type { ReplyTarget } from '../plugins/reply-records.ts';
import type { ChannelPluginDefinition, StoredChannelContext } from '../plugins/channel-plugin.ts';

/** What a channel's chat stores about its conversation. */
export const imChatFields = {
  ...channelFields,
  imConversationId: defineText('imConversationId'),
  /** The platform's id of the sender who opened the chat. */
  fromId: defineText('fromId'),
  /** The name that the chat last took from its conversation. */
  subjectName: defineText('subjectName'),
  /** What the platform needs to reach the conversation again. */
  channelData: defineChatField({
    name: 'channelData',
    schema: z.record(z.string(), z.unknown()),
    sync: true,
  }),
  /** The message that `channelData` was last refreshed from. */
  imSourceMessageId: defineText('imSourceMessageId'),
  boundAt: defineText('boundAt'),
};

export type ImChatExt = FieldValues<typeof imChatFields>;

function defineText(name: string) {
  return defineChatField({ name, schema: z.string(), sync: true });
}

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
  return new ChatFields(ext).getAll(imChatFields);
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
