import type Database from 'better-sqlite3';
import type { AgentResponse } from '../../../response-model.ts';
import { saveResponseInput, writeResponseJson } from '../../../responses/response-rows.ts';

/** Creates a response of the host's agent, which by default has answered. */
export function createResponse(id: string, change: Partial<AgentResponse> = {}): AgentResponse {
  const completedAt = new Date().toISOString();
  return {
    id,
    sessionId: 'a',
    agent: { source: 'host' },
    status: 'completed',
    createdAt: completedAt,
    completedAt,
    input: [
      { type: 'message', role: 'user', content: [{ type: 'input_text', text: `Ask ${id}` }] },
    ],
    output: [
      {
        id: `${id}-message`,
        type: 'message',
        role: 'assistant',
        status: 'completed',
        content: [{ type: 'output_text', text: `Answer ${id}`, annotations: [] }],
      },
    ],
    latestSequenceNumber: 1,
    ...change,
  };
}

/** Stores a response, or its new state, in the database of an application. */
export function storeResponse(
  database: Database.Database,
  appId: string,
  response: AgentResponse,
  chat?: { readonly chatId: string; readonly subChatId: string },
): void {
  const { id, sessionId, status, latestSequenceNumber, createdAt, completedAt } = response;
  const time = Date.parse(createdAt);
  database.prepare('DELETE FROM agent_responses WHERE id = ?').run(id);
  database
    .prepare(
      `INSERT INTO agent_responses VALUES
         (?, ?, 'app_session', 'key', 'main', 'user', 'ann', NULL, ?, '/work', ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      id,
      appId,
      sessionId,
      status,
      latestSequenceNumber,
      writeResponseJson(response),
      time,
      completedAt ? Date.parse(completedAt) : null,
      time,
      chat?.chatId ?? null,
      chat?.subChatId ?? null,
    );
  saveResponseInput(database, response);
}
