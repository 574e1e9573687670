import { isRecord } from '#shared/json.ts';
import type {
  ChannelInboundEnvelope,
  InboundContent,
  InboundMedia,
  InboundMessage,
  InboundPart,
} from './inbound-message.ts';

const lineBreak = /\r\n|[\n\r\v\f\u0085\u2028\u2029]/;

/** Wraps a platform's message for its way to the agent. */
export function createChannelInboundEnvelope(
  message: InboundMessage,
  ackStrategy?: string,
  acknowledgement?: unknown,
): ChannelInboundEnvelope {
  const { channelId, messageId, timestamp, sender, form, content, ownText, quotes } = message;
  const { mentions, context, commandPrefix, thread } = message;
  const { conversationId, conversationType, conversationName: name, replyContext } = message;
  return {
    channelId,
    messageId,
    timestamp,
    conversation: { id: conversationId, type: conversationType, name },
    sender,
    form,
    content: content.parts
      ? { parts: content.parts, preservePartBoundaries: true }
      : { parts: toParts(content) },
    ownText,
    commandPrefix,
    quotes,
    thread,
    replyTarget: { channelId, conversationId, conversationType, opaqueRoute: replyContext },
    mentions,
    context,
    ackStrategy,
    acknowledgement,
  };
}

/** Flattens an envelope into the message that the later steps read. */
export function toInboundMessage(envelope: ChannelInboundEnvelope): InboundMessage {
  const { channelId, messageId, timestamp, conversation, sender, replyTarget } = envelope;
  const { form, ownText, commandPrefix, quotes, thread, mentions, context } = envelope;
  return {
    channelId,
    conversationId: conversation.id,
    conversationType: conversation.type,
    conversationName: conversation.name,
    sender,
    form,
    content: toContent(envelope.content),
    ownText,
    commandPrefix,
    quotes,
    thread,
    messageId,
    timestamp,
    replyContext: isRecord(replyTarget.opaqueRoute) ? replyTarget.opaqueRoute : undefined,
    mentions,
    context,
  };
}

/** Returns what the sender has typed. */
export function getTypedText({
  ownText,
  content,
}: Pick<InboundMessage, 'ownText' | 'content'>): string {
  return (ownText || content.text).trim();
}

/**
 * Returns the quoted and forwarded messages as the agent reads them. Each line is marked, so that no text inside can end
 * its quotation and pass for the sender's own words.
 */
export function renderQuotes({ quotes = [] }: Pick<InboundMessage, 'quotes'>): string {
  return quotes.map((quote) => `> ${quote.split(lineBreak).join('\n> ')}`).join('\n\n');
}

function toParts({ text, richText, media = [] }: InboundContent): InboundPart[] {
  const words: InboundPart[] = richText
    ? [{ kind: 'rich-text', document: richText }]
    : text === ''
      ? []
      : [{ kind: 'text', text }];
  return [...words, ...media.map(({ type: kind, ...item }) => ({ kind, media: item }))];
}

function toContent({
  parts,
  preservePartBoundaries,
}: ChannelInboundEnvelope['content']): InboundContent {
  const lines: string[] = [];
  const media: InboundMedia[] = [];
  let richText: InboundContent['richText'];
  for (const part of parts) {
    if (part.kind === 'text') lines.push(part.text);
    else if (part.kind === 'rich-text') {
      lines.push(part.document.plainTextFallback);
      richText = part.document;
    } else media.push({ type: part.kind, ...part.media });
  }
  return {
    text: lines.join('\n').trim(),
    ...(richText && { richText }),
    ...(media.length > 0 && { media }),
    ...(preservePartBoundaries && { parts }),
  };
}
