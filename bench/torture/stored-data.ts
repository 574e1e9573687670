import { copyFileSync, existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { partsSql } from '#main/lib/data/messages/message-content.ts';
import { VISIBLE_QUEUE_STATES } from '#main/lib/data/turn-inputs/turn-input.ts';

export interface StoredAnswer {
  id: string;
  /** The text of the user's message before it. */
  request: string;
  text: string;
  status: string;
}

export interface StoredConversation {
  /** The ids of the user's messages in the history, followed by those in the queue. */
  history: string[];
  queue: string[];
  answers: StoredAnswer[];
}

export interface StoredTask {
  name: string;
  nextRunAt: number | null;
  /** The status of each run. */
  runs: string[];
}

export interface StoredToolCall {
  name: string;
  input: unknown;
  /** The result as JSON. */
  output: string;
}

export interface StoredData {
  conversations: Map<string, StoredConversation>;
  /** The texts of all user messages, whoever wrote them, and also of those that wait. */
  requests: string[];
  /** The scheduled tasks. */
  tasks: StoredTask[];
  /** The agents' tool calls that have succeeded. */
  toolCalls: StoredToolCall[];
  /** What the user has dictated. */
  dictations: string[];
  /** The paths of all files in the home directory. */
  files: string[];
}

/**
 * Reads what an application that has exited has stored. It works on a copy of the database, so that the next start
 * finds the files exactly as they were left.
 */
export function readStoredData(home: string, userData: string): StoredData {
  const entries = readdirSync(home, { recursive: true, withFileTypes: true });
  const files = entries
    .filter((entry) => entry.isFile())
    .map((entry) => path.join(entry.parentPath, entry.name));
  return { files, ...readDatabase(userData) };
}

function readDatabase(userData: string): Omit<StoredData, 'files'> {
  const file = path.join(userData, 'data/agents.identity-v2.db');
  return withStoredDatabase(file, (database) => {
    const hasTables = database.prepare('SELECT 1 FROM sqlite_schema').get() !== undefined;
    if (!hasTables) {
      return { conversations: new Map(), requests: [], tasks: [], toolCalls: [], dictations: [] };
    }
    const dictations = database.prepare<[], string>('SELECT final_text FROM voice_input_history');
    return {
      conversations: readConversations(database),
      requests: readRequests(database),
      tasks: readTasks(database),
      toolCalls: readToolCalls(database),
      dictations: dictations.pluck().all(),
    };
  });
}

/** Lets `read` look at a copy of a database that no application has open. Throws if it is damaged. */
export function withStoredDatabase<Result>(
  file: string,
  read: (database: Database.Database) => Result,
): Result {
  const directory = mkdtempSync(path.join(tmpdir(), 'torture-data-'));
  const copy = path.join(directory, 'copy.db');
  for (const suffix of ['', '-wal']) {
    if (existsSync(file + suffix)) copyFileSync(file + suffix, copy + suffix);
  }
  const database = new Database(copy);
  try {
    const integrity = database.pragma('integrity_check', { simple: true });
    const lostReferences = database.pragma('foreign_key_check') as unknown[];
    if (integrity !== 'ok' || lostReferences.length > 0) {
      throw new Error(
        `The database is damaged: ${String(integrity)} ${JSON.stringify(lostReferences)}`,
      );
    }
    return read(database);
  } finally {
    database.close();
    rmSync(directory, { recursive: true });
  }
}

function readConversations(database: Database.Database): Map<string, StoredConversation> {
  const ids = database.prepare<[], string>('SELECT id FROM sub_chats').pluck().all();
  const history = database.prepare<
    [string],
    { id: string; role: string; parts: string; metadata: string }
  >(
    `SELECT message_id AS id, role, ${partsSql} AS parts, metadata FROM messages
     WHERE sub_chat_id = ? ORDER BY sequence`,
  );
  const queue = database
    .prepare<[string, string], string>(
      `SELECT message_id FROM agent_turn_inputs
       WHERE sub_chat_id = ? AND source != 'system' AND state IN (SELECT value FROM json_each(?))
       ORDER BY position, created_at`,
    )
    .pluck();
  return new Map(
    ids.map((id) => {
      const messages = history.all(id);
      return [
        id,
        {
          history: messages.filter(isFromUser).map((message) => message.id),
          queue: queue.all(id, JSON.stringify(VISIBLE_QUEUE_STATES)),
          answers: messages.flatMap((message, index) => {
            if (message.role !== 'assistant') return [];
            const request = messages.slice(0, index).findLast(({ role }) => role === 'user');
            return {
              id: message.id,
              request: textOf(JSON.parse(request?.parts ?? '[]')),
              text: textOf(JSON.parse(message.parts)),
              status: JSON.parse(message.metadata).status,
            };
          }),
        },
      ];
    }),
  );
}

function readRequests(database: Database.Database): string[] {
  const stored = database
    .prepare<[], string>(`SELECT ${partsSql} FROM messages WHERE role = 'user'`)
    .pluck()
    .all();
  const waiting = database
    .prepare<[string], string>(
      `SELECT prompt_preview FROM agent_turn_inputs
       WHERE state IN (SELECT value FROM json_each(?))
       AND message_id NOT IN (SELECT message_id FROM messages)`,
    )
    .pluck()
    .all(JSON.stringify(VISIBLE_QUEUE_STATES));
  return [...stored.map((parts) => textOf(JSON.parse(parts))), ...waiting];
}

function readToolCalls(database: Database.Database): StoredToolCall[] {
  return database
    .prepare<[], StoredToolCall>(
      `SELECT part.value ->> 'toolName' AS name, part.value ->> 'input' AS input,
         part.value ->> 'output' AS output
       FROM messages, json_each(${partsSql}) AS part
       WHERE role = 'assistant' AND part.value ->> 'state' = 'output-available'`,
    )
    .all()
    .map((call) => ({ ...call, input: JSON.parse(String(call.input)) as unknown }));
}

function readTasks(database: Database.Database): StoredTask[] {
  return database
    .prepare<[], { name: string; nextRunAt: number | null; runs: string }>(
      `SELECT name, next_run_at AS nextRunAt,
         (SELECT json_group_array(status) FROM task_run_logs WHERE task_id = task.id) AS runs
       FROM scheduled_tasks AS task`,
    )
    .all()
    .map((task) => ({ ...task, runs: JSON.parse(task.runs) }));
}

/** The notice that a background command has ended has the user's role too, but nobody sent it. */
function isFromUser({ role, metadata }: { role: string; metadata: string | null }): boolean {
  return role === 'user' && JSON.parse(metadata ?? '{}')?.isSystemNotification !== true;
}

export function textOf(parts: readonly { type: string; text?: string }[]): string {
  return parts.map((part) => (part.type === 'text' ? part.text : '')).join('');
}
