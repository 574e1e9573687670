import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

interface MessageRequest {
  userMessageId?: string;
  parts: readonly MessagePart[];
  prompt: string;
}

/** Returns the stored user message that a submission repeats, so that no duplicate is appended. */
export function findReusableUserMessage<
  Message extends Pick<StoredMessage, 'id' | 'role' | 'parts' | 'metadata'>,
>(messages: readonly Message[], request: MessageRequest): Message | undefined {
  const { userMessageId, parts, prompt } = request;
  const candidate = userMessageId
    ? messages.find(({ id }) => id === userMessageId)
    : messages.at(-1);
  if (candidate?.role !== 'user' || candidate.metadata.annotationInput) return undefined;
  if (userMessageId) return candidate;
  const text = getUserMessageText(parts, 'markdown') || prompt;
  const isSame =
    getUserMessageText(candidate.parts, 'markdown') === text &&
    describeReferences(candidate.parts) === describeReferences(parts);
  return isSame ? candidate : undefined;
}

/** Serialises the links and the plugin reference, which can differ between messages with the same text. */
function describeReferences(parts: readonly MessagePart[]): string {
  const links = parts.filter(({ type }) => type === 'link');
  return JSON.stringify([links, parts.find(({ type }) => type === 'plugin-runtime-reference')]);
}
