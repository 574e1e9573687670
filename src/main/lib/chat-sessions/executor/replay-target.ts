import { eq } from 'drizzle-orm';
import type * as z from 'zod';
import { isCronChat, startedByApp } from '#main/lib/data/chats/core/chat-fields.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import {
  findChatIdOfSubChat,
  getWorkspaceCwdByChatId,
} from '#main/lib/data/workspaces/chat-directories.ts';
import { scheduledRunReminder } from '#shared/chat-session/scheduled-run.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  channelMessage,
  delegatedMessage,
  embeddedAppMessage,
} from '#shared/messages/foreign-messages.ts';
import { isSteeredMessage } from '#shared/messages/message.ts';
import type { AgentWorkspaces } from '../executor/engine-sessions.ts';
import { replayContextSchema } from '../executor/turn-question.ts';

/** Throws `TURN_REPLAY_CONFLICT` unless the message is the latest one that started a turn. */
export function findLatestReplayTarget(
  subChatId: string,
  userMessageId: string,
): { target: StoredMessage; messages: StoredMessage[] } {
  const messages = getAllMessagesBySubChat(subChatId);
  const target = messages.findLast(
    ({ role, metadata }) =>
      role === 'user' && !metadata.hiddenControlCommand && !isSteeredMessage(metadata),
  );
  if (target?.id !== userMessageId) throw new CodedError('TURN_REPLAY_CONFLICT');
  return { target, messages };
}

/**
 * Returns what the message's first turn got besides its text. Throws `TURN_REPLAY_UNAVAILABLE` if somebody else than the
 * user has sent the message and their rights are unknown, because the replay would run with those of the user.
 */
export function readReplayContext(
  chatId: string,
  { metadata: { source, replayContext } }: Pick<StoredMessage, 'metadata'>,
): z.infer<typeof replayContextSchema> {
  const context = replayContextSchema.safeParse(replayContext).data ?? {};
  const isForeign =
    source === channelMessage.source ||
    (source === embeddedAppMessage.source && !startedByApp.read(getChatRow(chatId))) ||
    (source === delegatedMessage.source && !context.delegation);
  if (isForeign) throw new CodedError('TURN_REPLAY_UNAVAILABLE');
  return context;
}

/**
 * Returns what makes the replay of a scheduled run another scheduled run, whose policy keeps it from managing
 * schedules. Throws `TURN_REPLAY_UNAVAILABLE` if the run's record is gone.
 */
export function getCronReplayContext(
  chatId: string,
  { metadata }: Pick<StoredMessage, 'metadata'>,
): Partial<TurnInputParams> {
  // What the user later asks in the run's chat is an ordinary message.
  if (!isCronChat.read(getChatRow(chatId)) || !isRecord(metadata.cronExecution)) return {};
  const taskId = getDatabase()
    .select({ taskId: taskRunLogs.taskId })
    .from(taskRunLogs)
    .where(eq(taskRunLogs.chatId, chatId))
    .get()?.taskId;
  if (!taskId) throw new CodedError('TURN_REPLAY_UNAVAILABLE');
  return {
    turnInputSource: 'cron',
    callerContext: { source: 'cron', schedulerTaskId: taskId },
    runtimeReminders: [scheduledRunReminder],
    userMessageMetadata: { source: 'cron-execution', cronExecution: { taskId, replayed: true } },
  };
}

/** Returns the conversation's working directory. Throws `TURN_REPLAY_CONFLICT` unless it belongs to the chat. */
export function resolveSubmissionCwd(
  subChatId: string,
  chatId: string,
  workspaces: Pick<AgentWorkspaces, 'getChatDirectory'>,
): string {
  if (findChatIdOfSubChat(subChatId) !== chatId) throw new CodedError('TURN_REPLAY_CONFLICT');
  return getWorkspaceCwdByChatId(chatId) ?? workspaces.getChatDirectory(chatId);
}
