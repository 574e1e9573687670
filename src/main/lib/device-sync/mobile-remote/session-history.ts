import { setImmediate } from 'node:timers/promises';
import { prepared, writeTransaction } from '#main/lib/data/db/database.ts';
import { listMessagesAfterSequence } from '#main/lib/data/messages/history-pages.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { projectHistoryMessagesWithBoundaries } from './frames/history.ts';
import type { ProjectionContext } from './frames/projection-context.ts';
import type { LogEntry } from './session-log.ts';

const pageSize = 20;

/** The last message that a log must tell, before the turn that is running. */
interface HistoryEnd {
  messageId: string | null;
  sequence: number;
}

/**
 * Returns the last message of the conversation before the one with the id, or the last one of all if that is not
 * stored.
 */
export function findHistoryEnd(subChatId: string, beforeMessageId = ''): HistoryEnd {
  const last = prepared<{ messageId: string; sequence: number }>(
    `SELECT message_id AS messageId, sequence FROM messages
     WHERE sub_chat_id = $subChatId AND sequence < coalesce(
       (SELECT sequence FROM messages WHERE sub_chat_id = $subChatId AND message_id = $beforeMessageId),
       ${Number.MAX_SAFE_INTEGER})
     ORDER BY sequence DESC LIMIT 1`,
  ).get({ subChatId, beforeMessageId });
  return last ?? { messageId: null, sequence: -1 };
}

interface HistoryOptions {
  append: (entry: LogEntry) => void;
  /** Whether the last turn is still running. */
  isUnfinished: boolean;
  signal: AbortSignal;
  /** The last message that the log has already. It must be the end of a turn. */
  afterSequence?: number;
}

/** Adds the messages up to `end` to a log, in steps that leave the application responsive. */
export async function appendHistory(
  context: ProjectionContext,
  end: HistoryEnd,
  { append, isUnfinished, signal, afterSequence = -1 }: HistoryOptions,
): Promise<void> {
  const { subChatId } = context;
  /** The beginning of a turn that goes on in the next page. */
  let begun: StoredMessage[] = [];
  while (afterSequence < end.sequence) {
    const page = listMessagesAfterSequence({ subChatId, afterSequence, limit: pageSize });
    afterSequence = page.newestSequence ?? end.sequence;
    const messages = [
      ...begun,
      ...page.messages
        .filter(({ sequence }) => sequence <= end.sequence)
        .map((message) => readShortened(message, subChatId)),
    ];
    const isLast = afterSequence >= end.sequence || !page.hasMoreAfter;
    const lastTurn = isLast
      ? messages.length
      : messages.findLastIndex(({ role }) => role === 'user');
    begun = messages.splice(Math.max(0, lastTurn));
    appendMessages(messages, context, { append, isUnfinished: isLast && isUnfinished });
    if (isLast) return;
    await setImmediate(undefined, { signal });
  }
}

/** The results of its tools can make a message too large to be read whole. */
function readShortened(message: StoredMessage, subChatId: string): StoredMessage {
  if (!message.historyContentOmitted) return message;
  const range = { subChatId, beforeSequence: message.sequence + 1, limit: 1 };
  return readRecentMessages(range).messages[0] ?? message;
}

function appendMessages(
  messages: readonly StoredMessage[],
  context: ProjectionContext,
  { append, isUnfinished }: Pick<HistoryOptions, 'append' | 'isUnfinished'>,
): void {
  const history = projectHistoryMessagesWithBoundaries(messages, context);
  const { frames, messageFrameEnds, messageTurnIds } = history;
  // The response says that the turn has ended.
  if (isUnfinished && !('method' in (frames.at(-1) ?? {}))) frames.pop();
  // One transaction is much faster than one for each event.
  writeTransaction(() => {
    let position = 0;
    for (const [index, { id, createdAt }] of messages.entries()) {
      for (; position < Math.min(messageFrameEnds[index]!, frames.length); position += 1) {
        append({
          jsonRpcMessage: frames[position]!,
          turnId: messageTurnIds[index],
          sourceEventId: `history:${id}:${position}`,
          occurredAt: createdAt.toISOString(),
          pullOnly: true,
        });
      }
    }
    for (; position < frames.length; position += 1) {
      append({ jsonRpcMessage: frames[position]!, pullOnly: true });
    }
  });
}
