import type Database from 'better-sqlite3';
import type { ExecutionIdentity } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppAgentDatabaseManager } from '../../database/database-manager.ts';

/** Names the task in which a session runs. */
export interface BindingRow {
  readonly session_id: string;
  readonly installation_id: string;
  readonly chat_id: string;
  readonly sub_chat_id: string;
  readonly contribution_id: string;
  readonly view_id: string | null;
  readonly creation_status: 'prepared' | 'uncertain' | 'accepted' | 'deleted';
}

export function readBinding(
  database: Database.Database,
  sessionId: string,
): BindingRow | undefined {
  return database
    .prepare<[string], BindingRow>(
      'SELECT * FROM agent_session_native_bindings WHERE session_id = ?',
    )
    .get(sessionId);
}

/** Finds the sessions of all applications that match. */
export function findBindings(
  databases: Pick<AppAgentDatabaseManager, 'all'>,
  condition: string,
  value: string,
): readonly { readonly appId: string; readonly row: BindingRow }[] {
  return Array.from(databases.all()).flatMap(([appId, database]) =>
    database
      .prepare<[string], BindingRow>(
        `SELECT * FROM agent_session_native_bindings WHERE ${condition}`,
      )
      .all(value)
      .map((row) => ({ appId, row })),
  );
}

export function isCommitted({ creation_status: status }: BindingRow): boolean {
  return status === 'accepted' || status === 'deleted';
}

export function toIdentity({
  chat_id: chatId,
  sub_chat_id: subChatId,
}: BindingRow): ExecutionIdentity {
  return { chatId, subChatId };
}

export function corrupted(message: string): AgentCapabilityError {
  return new AgentCapabilityError('STORAGE_CORRUPTED', message);
}

export function notFound(): AgentCapabilityError {
  return new AgentCapabilityError('SESSION_NOT_FOUND', 'Desk Session not found');
}
