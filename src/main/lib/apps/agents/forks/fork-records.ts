import type Database from 'better-sqlite3';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { canonicalJson, isRecord, parseJson } from '#shared/json.ts';
import type { AppAgentSession } from '../sessions/own-agent/agent-sessions.ts';

/** A fork that was asked for, and how far it has come. */
export interface ForkRecord {
  readonly client_request_id: string;
  readonly request_digest: string;
  readonly installation_id: string;
  readonly source_session_id: string;
  readonly target_session_id: string;
  readonly target_chat_id: string;
  readonly target_sub_chat_id: string;
  readonly stage: string;
  readonly snapshot_json: string;
  readonly result_json: string | null;
}

export function writeStage(
  database: Database.Database,
  clientRequestId: string,
  stage: 'native_committed' | 'published',
  result?: AppAgentSession,
): void {
  database
    .prepare(
      `UPDATE agent_response_forks SET stage = ?, result_json = coalesce(?, result_json)
       WHERE client_request_id = ?`,
    )
    .run(stage, result ? canonicalJson(result) : null, clientRequestId);
}

export function readSnapshot(text: string): {
  readonly state: unknown;
  readonly messageId: string;
} {
  const snapshot = parseJson(text);
  if (isRecord(snapshot) && typeof snapshot.messageId === 'string') {
    return { state: snapshot.state, messageId: snapshot.messageId };
  }
  throw new AgentCapabilityError('STORAGE_CORRUPTED', 'Stored fork is invalid');
}
