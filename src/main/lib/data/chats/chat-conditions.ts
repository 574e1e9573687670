import { type Column, type SQL, sql } from 'drizzle-orm';

/** Selects the chats that no application session owns. An `ext` that is not valid JSON names no owner. */
export function nativeChatCondition(ext: Column): SQL {
  return sql`iif(json_valid(${ext}), json_extract(${ext}, '$.agentExecutionOwner'), NULL) IS NULL`;
}
