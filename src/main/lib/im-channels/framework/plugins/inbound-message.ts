import type { ChannelMediaType, ConversationType } from '#shared/im-channels/channels.ts';
import type { ReplyContext, ReplyTarget } from './reply-records.ts';
import type { RichTextDocument } from './rich-text.ts';

export interface InboundSender {
  /** The platform's id of the user. */
  id: string;
  name: string;
  /** The organisation's id of the user, on platforms that have one. */
  staffId?: string;
}

export interface InboundMention {
  id: string;
  name: string;
  isBot?: boolean;
}

/** A file that the channel's runtime has downloaded into the channel's media directory. */
export interface InboundMedia {
  type: ChannelMediaType;
  path: string;
  mimeType?: string;
  fileName?: string;
}

export type InboundPart =
  | { kind: 'text'; text: string }
  | { kind: 'rich-text'; document: RichTextDocument }
  | { kind: ChannelMediaType; media: Omit<InboundMedia, 'type'> };

export interface InboundContent {
  /** Can be empty. */
  text: string;
  richText?: RichTextDocument;
  media?: InboundMedia[];
  /** Present only if the platform kept the boundaries between the parts. */
  parts?: InboundPart[];
}

/**
 * How a message was given: "mention" addresses the agent by its name, a reply to it or a command; "typed" does not, and
 * "press" is a press on a reply that the agent has suggested.
 */
export type InboundForm = 'typed' | 'mention' | 'press';

/** A message that a platform has delivered. */
export interface InboundMessage {
  channelId: string;
  conversationId: string;
  conversationType: ConversationType;
  conversationName?: string;
  sender: InboundSender;
  form: InboundForm;
  /** What the sender wrote and attached. Notes about files that cannot be read are part of the text. */
  content: InboundContent;
  /** The sender's own words without such notes, if they differ. */
  ownText?: string;
  /** What people write before the name of a command, by default "/". */
  commandPrefix?: string;
  /** The messages that the sender quotes or forwards. They can be the words of anybody. */
  quotes?: readonly string[];
  /** The message in whose thread this one stands, if the threads are no conversations of their own. */
  thread?: string;
  messageId: string;
  /** In milliseconds. */
  timestamp: number;
  replyContext?: ReplyContext;
  mentions?: InboundMention[];
  /** Facts of the platform, such as the tenant or the thread. */
  context?: Record<string, unknown>;
}

/** A message on its way in, before it is flattened. */
export interface ChannelInboundEnvelope {
  channelId: string;
  messageId: string;
  timestamp: number;
  conversation: { id: string; type: ConversationType; name?: string };
  sender: InboundSender;
  form: InboundForm;
  content: { parts: InboundPart[]; preservePartBoundaries?: true };
  ownText?: string;
  commandPrefix?: string;
  quotes?: readonly string[];
  thread?: string;
  replyTarget: ReplyTarget;
  mentions?: InboundMention[];
  context?: Record<string, unknown>;
  /** How and with what the runtime acknowledges the message to the platform. */
  ackStrategy?: string;
  acknowledgement?: unknown;
}
