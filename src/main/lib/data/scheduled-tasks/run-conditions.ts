import { type SQL, sql } from 'drizzle-orm';
import { isCronChat } from '../chats/core/chat-fields.ts';
import { chats } from '../chats/schema.ts';

/** Selects the chats that no run of a scheduled task points to. */
export function hasNoRunLog(): SQL {
  return sql`NOT EXISTS (SELECT 1 FROM task_run_logs AS run WHERE run.chat_id = ${chats.id})`;
}

/** Leaves out the chats of scheduled runs, including those whose run is not recorded yet or any more. */
export function notCronExecutionChatPredicate(): SQL {
  return sql`(${isCronChat.isUnset()} AND ${hasNoRunLog()})`;
}
