import { and, desc, eq, inArray } from 'drizzle-orm';
import { taggedBlock } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { taskRunLogs as runs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { cutText } from '#shared/cut-text.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import { showTime } from '#shared/scheduled-tasks/show-time.ts';

const maxReportLength = 4000;

/** Tells a run when the one before it was, and what that has reported, so that it can go on from there. */
export function describeLastRun(taskId: string): string {
  const last = getDatabase()
    .select()
    .from(runs)
    .where(and(eq(runs.taskId, taskId), inArray(runs.status, ['ok', 'error'])))
    .orderBy(desc(runs.runAt), desc(runs.id))
    .limit(1)
    .get();
  if (!last) return 'This is the first run of this scheduled task.';
  const time = showTime(last.runAt);
  if (last.status === 'error') return `The last run, on ${time}, failed: ${last.error}`;
  const report = last.subChatId === null ? '' : readReport(last.subChatId);
  return report === ''
    ? `The last run was on ${time}.`
    : `The last run was on ${time}. It reported:\n${taggedBlock('last_report', {}, report)}`;
}

/** Returns the text with which the run has ended, and nothing that the user has asked in its conversation later. */
function readReport(subChatId: string): string {
  const messages = getAllMessagesBySubChat(subChatId);
  const later = messages.findIndex(({ role }, index) => role === 'user' && index > 0);
  const parts = messages
    .slice(0, later === -1 ? undefined : later)
    .filter(({ role }) => role === 'assistant')
    .flatMap((message) => message.parts);
  const words = parts.slice(parts.findLastIndex(isToolPart) + 1);
  const text = words.flatMap((part) => (part.type === 'text' && part.text ? part.text : []));
  return cutText(text.join('\n').trim(), maxReportLength);
}
