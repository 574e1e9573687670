import { copyFileSync, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import Database from 'better-sqlite3';
import { VISIBLE_QUEUE_STATES } from '#main/lib/data/turn-inputs/turn-input.ts';

export interface StoredAnswer {
  id: string;
  text: string;
  status: string;
}

export interface StoredConversation {
  /** The ids of the user's messages in the history, followed by those in the queue. */
  history: string[];
  queue: string[];
  answers: StoredAnswer[];
}

/**
 * Reads the database of an application that has exited. It works on a copy, so that the next start finds the
 * files exactly as they were left.
 */
export function readStoredData(userData: string): Map<string, StoredConversation> {
  const directory = mkdtempSync(path.join(tmpdir(), 'torture-data-'));
  const file = path.join(userData, 'data/agents.identity-v2.db');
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
    return readConversations(database);
  } finally {
    database.close();
    rmSync(directory, { recursive: true });
  }
}

function readConversations(database: Database.Database): Map<string, StoredConversation> {
  const hasTables = database.prepare('SELECT 1 FROM sqlite_schema').get() !== undefined;
  if (!hasTables) return new Map();
  const ids = database.prepare<[], string>('SELECT id FROM sub_chats').pluck().all();
  const history = database.prepare<
    [string],
    { id: string; role: string; parts: string; metadata: string }
  >(
    'SELECT message_id AS id, role, parts, metadata FROM messages WHERE sub_chat_id = ? ORDER BY sequence',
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
          answers: messages
            .filter(({ role }) => role === 'assistant')
            .map((message) => ({
              id: message.id,
              text: textOf(JSON.parse(message.parts)),
              status: JSON.parse(message.metadata).status,
            })),
        },
      ];
    }),
  );
}

/** The notice that a background command has ended has the user's role too, but nobody sent it. */
function isFromUser({ role, metadata }: { role: string; metadata: string | null }): boolean {
  return role === 'user' && JSON.parse(metadata ?? '{}')?.isSystemNotification !== true;
}

export function textOf(parts: readonly { type: string; text?: string }[]): string {
  return parts.map((part) => (part.type === 'text' ? part.text : '')).join('');
}
