import { type Column, type SQL, sql } from 'drizzle-orm';
import { agentExecutionOwner } from './chat-fields.ts';

/** Selects the chats that no application session owns. An `ext` that is not valid JSON names no owner. */
export function nativeChatCondition(ext: Column): SQL {
  return sql`${agentExecutionOwner.sql(ext)} IS NULL`;
}
