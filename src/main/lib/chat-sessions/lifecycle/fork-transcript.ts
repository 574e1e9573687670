import type { Message, MessageMetadata } from '#shared/messages/message.ts';
import { isRecord } from '#shared/json.ts';

/** A record of an engine transcript, as far as a fork needs it. */
export interface ForkTranscriptRecord {
  type: string;
  uuid?: unknown;
  message?: unknown;
}

type ForkMessage = Pick<Message, 'role' | 'parts' | 'metadata'>;

/** Returns the transcript id at which a fork must end, or null if the transcript does not hold the answer. */
export function resolveForkPointSdkMessageUuid(request: {
  messages: readonly ForkTranscriptRecord[];
  forkPoint: Pick<Message, 'parts' | 'metadata'>;
  allowTextMatch: boolean;
}): string | null {
  const { messages, forkPoint, allowTextMatch } = request;
  const answers = listAnswers(messages);
  const byId = findCandidate(forkPoint.metadata, new Set(answers.map(({ uuid }) => uuid)));
  if (byId !== undefined || !allowTextMatch) return byId ?? null;
  const finalText = readFinalText(forkPoint);
  return (finalText && answers.findLast(({ text }) => text === finalText)?.uuid) || null;
}

/**
 * Points copied answers at the records of the new transcript. Answers of other engine sessions lose their engine
 * ids. Messages that need no change are returned as they are.
 */
export function remapForkedMessageSdkUuids<Copied extends ForkMessage>(
  messages: readonly Copied[],
  records: readonly ForkTranscriptRecord[],
  source: { sessionId: string | null; messageUuids: ReadonlySet<string> },
): Copied[] {
  const answers = listAnswers(records);
  const positions = new Map(answers.map(({ uuid }, position) => [uuid, position]));
  let cursor = 0;
  return messages.map((message) => {
    if (message.role !== 'assistant') return message;
    // An id that survived the copy is exact, whereas a text may repeat.
    const keptId = findCandidate(message.metadata, positions);
    if (keptId !== undefined) {
      cursor = positions.get(keptId)! + 1;
      return message;
    }
    const { sdkMessageUuid: _id, sdkMessageUuids: _ids, ...metadata } = message.metadata;
    const isFromSource =
      metadata.sessionId === source.sessionId ||
      findCandidate(message.metadata, source.messageUuids) !== undefined;
    if (!isFromSource) {
      const { sessionId: _sessionId, ...withoutSession } = metadata;
      return { ...message, metadata: withoutSession };
    }
    const finalText = readFinalText(message);
    const found = answers.findIndex(
      ({ text }, position) => position >= cursor && finalText !== '' && text === finalText,
    );
    const position = Math.max(found, cursor);
    const record = answers[position];
    if (!record) return { ...message, metadata };
    cursor = position + 1;
    return { ...message, metadata: { ...metadata, sdkMessageUuid: record.uuid } };
  });
}

/** Returns the transcript ids that a message names, oldest first. */
export function getForkPointCandidates(metadata: MessageMetadata): string[] {
  const { sdkMessageUuids = [], sdkMessageUuid } = metadata;
  return [...new Set(sdkMessageUuid ? [...sdkMessageUuids, sdkMessageUuid] : sdkMessageUuids)];
}

function findCandidate(
  metadata: MessageMetadata,
  ids: Pick<ReadonlySet<string>, 'has'>,
): string | undefined {
  return getForkPointCandidates(metadata).findLast((id) => ids.has(id));
}

function listAnswers(records: readonly ForkTranscriptRecord[]): { uuid: string; text: string }[] {
  return records.flatMap(({ type, uuid, message }) =>
    type === 'assistant' && typeof uuid === 'string' && isRecord(message)
      ? [{ uuid, text: normalizeForkPointText(extractTextParts(message.content)) }]
      : [],
  );
}

function readFinalText({ parts }: Pick<Message, 'parts'>): string {
  return normalizeForkPointText(parts.findLast((part) => part.type === 'text')?.text ?? '');
}

function extractTextParts(content: unknown): string {
  if (typeof content === 'string') return content;
  const blocks: unknown[] = Array.isArray(content) ? content : [];
  return blocks
    .map((block) => (isRecord(block) && typeof block.text === 'string' ? block.text : ''))
    .join('');
}

function normalizeForkPointText(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim();
}
