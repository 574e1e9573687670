import { isRecord } from '../json.ts';
import type { MessageMetadata } from './message.ts';
import type { MessagePart } from './parts.ts';

// Some messages take the user's place in a conversation although somebody else has written them. This metadata tells.

/** An agent has sent the message to another task. */
export const delegatedMessage = { source: 'task' } as const;

/** The agent of a guest has sent the message to another task. */
export const guestsTaskMessage = { ...delegatedMessage, isFromGuest: true } as const;

/** The user's personal assistant has sent the message to a task on their computer. */
export const assistantMessage = { ...delegatedMessage, isFromAssistant: true } as const;

export function isAssistantMessage(metadata: MessageMetadata | undefined): boolean {
  return metadata?.isFromAssistant === assistantMessage.isFromAssistant;
}

/** An embedded app has sent the message from its frame, as earlier versions allowed. */
export const embeddedAppMessage = { source: 'embedded-app' } as const;

/** The message came with a task that somebody else has made. */
export const packagedMessage = { source: 'package' } as const;

/** Somebody has written the message on a chat platform. The field `isOwner` is true if it was the user. */
export const channelMessage = { source: 'channel' } as const;

/** Returns whether somebody else than the user has written the message on a chat platform. */
export function isGuestMessage({ source, isOwner }: MessageMetadata = {}): boolean {
  return source === channelMessage.source && isOwner !== true;
}

/**
 * Returns who else than the user has written to the agent, if anybody. An account that the user has marked as theirs was
 * theirs before.
 */
export function findOtherAuthor(
  messages: readonly MessageMetadata[],
): 'assistant' | 'guest' | 'package' | undefined {
  if (messages.some(isAssistantMessage)) return 'assistant';
  if (messages.some(({ source }) => source === packagedMessage.source)) return 'package';
  const own = new Set(messages.flatMap((each) => (each.isOwner === true ? each.senderId : [])));
  const isOthers = (each: MessageMetadata): boolean =>
    each.isFromGuest === true || (isGuestMessage(each) && !own.has(each.senderId));
  return messages.some(isOthers) ? 'guest' : undefined;
}

const foreignSources: readonly unknown[] = [
  delegatedMessage.source,
  embeddedAppMessage.source,
  packagedMessage.source,
];

/** Returns whether the user has written the message that stands in their place. A notice quotes what a command has printed. */
export function isOwnersMessage({
  source,
  isOwner,
  isSystemNotification,
  replayContext,
}: MessageMetadata): boolean {
  // An application has sent the message, or another program on this computer.
  if (isRecord(replayContext) && replayContext.turnInputSource !== undefined) return false;
  return (
    !foreignSources.includes(source) &&
    !isGuestMessage({ source, isOwner }) &&
    isSystemNotification !== true
  );
}

/** Returns whether the user only quotes the text, which somebody else has written. */
export function isQuote(part: MessagePart): boolean {
  return part.type === 'text' && part.quoted === true;
}

/** Returns whether the user has neither typed the text nor said it, but quoted or pasted it. */
export function isTakenOver(part: MessagePart): boolean {
  return isQuote(part) || (part.type === 'text' && part.pasted === true);
}
