import type Database from 'better-sqlite3';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { type ForkCheckpoint, forkCheckpointSchema } from '#shared/chats/fork-checkpoint.ts';
import { parseJson } from '#shared/json.ts';

interface ResponseRow {
  readonly status: string;
  readonly app_session_id: string;
  readonly chat_id: string | null;
  readonly sub_chat_id: string | null;
  readonly checkpoint: string | null;
}

/** Returns where a response stands, and where its conversation is. Throws if there is no such response. */
export function readForkSource(database: Database.Database, responseId: string) {
  const row = database
    .prepare<[string], ResponseRow>(
      `SELECT status, app_session_id, chat_id, sub_chat_id,
         response_json -> '$.forkCheckpoint' AS checkpoint
       FROM agent_responses WHERE id = ?`,
    )
    .get(responseId);
  if (!row) {
    const param = { param: 'responseId' };
    throw new AgentCapabilityError('RESPONSE_NOT_FOUND', 'Agent Response was not found', param);
  }
  return {
    status: row.status,
    appSessionId: row.app_session_id,
    chatId: row.chat_id ?? '',
    subChatId: row.sub_chat_id ?? '',
    forkCheckpoint: row.checkpoint === null ? undefined : parseJson(row.checkpoint),
  };
}

/** Returns from where a response's conversation can be copied. Throws unless the response is complete. */
export function requireForkCheckpoint({
  status,
  forkCheckpoint,
}: {
  readonly status: string;
  readonly forkCheckpoint?: unknown;
}): ForkCheckpoint {
  const param = { param: 'responseId' };
  if (status !== 'completed') {
    const message = 'Only a completed Response can be forked';
    throw new AgentCapabilityError('INVALID_REQUEST', message, param);
  }
  if (forkCheckpoint === undefined) {
    const message = 'Response has no confirmed fork checkpoint';
    throw new AgentCapabilityError('RESPONSE_UNAVAILABLE', message, param);
  }
  const { data } = forkCheckpointSchema.safeParse(forkCheckpoint);
  if (data) return data;
  throw new AgentCapabilityError('STORAGE_CORRUPTED', 'Response fork checkpoint is invalid');
}
