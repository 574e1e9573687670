import { prepared } from '#main/lib/data/db/database.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { textOf } from '#main/lib/task-tools/message-summaries.ts';
import { isAssistantMessage } from '#shared/messages/foreign-messages.ts';
import type { SdkTurn, TurnProvider } from '../session-sdk/api.ts';
import { PersonalAssistantError } from '../session-sdk/errors.ts';
import {
  cutUncleanText,
  OUTBOUND_TEXT_LIMIT,
  truncateForOutbound,
} from '../mobile-remote/frames/outbound-text.ts';
import {
  cleanMessageBody,
  type ProjectionContext,
} from '../mobile-remote/frames/projection-context.ts';
import { cleanUserMessageText } from '../mobile-remote/frames/user-message-text.ts';
import { findSessionChat } from '../mobile-remote/session-rows.ts';
import { findLatestSubChatId } from '../mobile-remote/session-logs.ts';

type CreateContext = (session: { sessionId: string; subChatId: string }) => ProjectionContext;

interface Start {
  id: string;
  sequence: number;
}

/**
 * Lists the turns of a task's newest conversation, latest first. Each has its question, its last answer and who has asked.
 * A cursor is the number of later turns.
 */
export function createTurnProvider(createContext: CreateContext): TurnProvider {
  const open = (sessionId: string) => {
    const subChatId = findSessionChat(sessionId) && findLatestSubChatId(sessionId);
    if (subChatId === undefined) throw new PersonalAssistantError('SESSION_NOT_FOUND');
    const starts = listStarts(subChatId);
    const context = createContext({ sessionId, subChatId });
    return {
      starts,
      read: (index: number) => readTurn(context, starts[index]!, starts[index - 1]),
    };
  };
  return {
    async listTurns({ sessionId, cursor, pageSize }) {
      const { starts, read } = open(sessionId);
      const end = cursor + pageSize;
      const hasMore = starts.length > end;
      const turns = starts.slice(cursor, end).map((_, index) => read(cursor + index));
      return { sessionId, turns, hasMore, nextCursor: hasMore ? end : 0 };
    },
    async getTurn({ sessionId, turnId }) {
      const { starts, read } = open(sessionId);
      const index = starts.findIndex(({ id }) => id === turnId);
      if (index === -1) throw new PersonalAssistantError('RESULT_UNAVAILABLE', 'no such turn');
      return { turn: read(index) };
    },
  };
}

/** Returns the messages that have started turns, latest first. */
function listStarts(subChatId: string): Start[] {
  return prepared<Start>(
    `SELECT message_id AS id, sequence FROM messages WHERE sub_chat_id = $subChatId AND role = 'user'
     AND coalesce(metadata ->> '$.delivery.kind', '') <> 'steer' ORDER BY sequence DESC`,
  ).all({ subChatId });
}

function readTurn(context: ProjectionContext, start: Start, next: Start | undefined): SdkTurn {
  const { sessionId, subChatId } = context;
  const readBefore = (beforeSequence?: number) =>
    readRecentMessages({ subChatId, beforeSequence, limit: 1 }).messages[0];
  const question = readBefore(start.sequence + 1);
  const last = readBefore(next?.sequence);
  const answer = last?.role === 'assistant' ? last : undefined;
  const prepare = (text: string, clean: typeof cleanMessageBody): string =>
    truncateForOutbound(clean(cutUncleanText(text, 2 * OUTBOUND_TEXT_LIMIT), context));
  return {
    sessionId,
    turnId: start.id,
    actorType: isAssistantMessage(question?.metadata) ? 'personal_assistant' : 'user',
    question: prepare(textOf(question?.parts ?? []), cleanUserMessageText),
    answer: prepare(textOf(answer?.parts ?? []), cleanMessageBody),
    status: answer?.metadata.taskStatus ?? 'running',
    startedAt: question?.createdAt.toISOString(),
  };
}
