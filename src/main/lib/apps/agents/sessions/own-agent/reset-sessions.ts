import type Database from 'better-sqlite3';
import { eq, inArray } from 'drizzle-orm';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { chatIdentityCondition, identityTransaction } from '#main/lib/data/ownership.ts';
import type { AppAgentDatabaseManager } from '../../database/database-manager.ts';

const sessionTables = [
  'agent_response_forks',
  'agent_responses',
  'agent_session_admissions',
  'agent_session_inputs',
  'agent_session_creation_requests',
  'agent_sessions',
  'desk_turns',
  'desk_input_admissions',
  'session_reminder_slots',
  'app_projects',
];

/** Knows which content belongs to which session. */
interface SessionReferences {
  /** Forgets all of it in one transaction with the work. */
  withResetSessionReferences: <Result>(work: () => Result) => Result;
}

/** Deletes the sessions of all applications for troubleshooting: all of them, or none if something fails. */
export class AppAgentSessionResetService {
  readonly #databases: Pick<AppAgentDatabaseManager, 'openExisting' | 'assertCurrentAccess'>;
  readonly #content: SessionReferences;

  constructor(
    databases: Pick<AppAgentDatabaseManager, 'openExisting' | 'assertCurrentAccess'>,
    content: SessionReferences,
  ) {
    this.#databases = databases;
    this.#content = content;
  }

  /** Runs the synchronous callback, such as `clearDebugChats`, as the last step of the deletion. */
  withResetAllSessions<Result>(callback: () => Result): Result {
    const opened = this.#databases.openExisting((_appId, error) => {
      throw error;
    });
    const remaining = Array.from(opened).toSorted(([a], [b]) => (a < b ? -1 : 1));
    const resetNext = (): Result => {
      this.#databases.assertCurrentAccess();
      const [, database] = remaining.shift() ?? [];
      if (database) return withReset(database, resetNext);
      const result = callback();
      if (isThenable(result)) throw new Error('Session reset callback must be synchronous');
      this.#databases.assertCurrentAccess();
      return result;
    };
    return this.#content.withResetSessionReferences(resetNext);
  }

  /** Tells those who follow the content of sessions that it is gone. */
  finishResetNotifications(): void {
    this.#databases.assertCurrentAccess();
    this.#content.withResetSessionReferences(() => this.#databases.assertCurrentAccess());
  }
}

function withReset<Result>(database: Database.Database, callback: () => Result): Result {
  const reset = database.transaction(() => {
    for (const table of sessionTables) database.exec(`DELETE FROM ${table}`);
    return callback();
  });
  return reset.immediate();
}

function isThenable(value: unknown): boolean {
  const isObject = (typeof value === 'object' && value !== null) || typeof value === 'function';
  return isObject && 'then' in value && typeof value.then === 'function';
}

interface DebugResetTarget {
  readonly id: string;
  readonly ext: string | null;
  readonly subChatIds: string[];
}

/** Lists the identity's tasks, so that what belongs to their conversations can be cleaned up as well. */
export function listDebugResetChatTargets(): readonly DebugResetTarget[] {
  const rows = getDatabase()
    .select({ id: chats.id, ext: chats.ext, subChatId: subChats.id })
    .from(chats)
    .leftJoin(subChats, eq(subChats.chatId, chats.id))
    .where(chatIdentityCondition())
    .all();
  const targets = new Map<string, DebugResetTarget>();
  for (const { id, ext, subChatId } of rows) {
    const target = targets.get(id) ?? { id, ext, subChatIds: [] };
    if (subChatId !== null) target.subChatIds.push(subChatId);
    targets.set(id, target);
  }
  return [...targets.values()];
}

/** Deletes the identity's tasks. Restores them if the callback fails. */
export function clearDebugChats(onDeleted: (subChatIds: readonly string[]) => void): void {
  identityTransaction(() => {
    const database = getDatabase();
    const subChatIds = listDebugResetChatTargets().flatMap((target) => target.subChatIds);
    const owned = database.select({ id: chats.id }).from(chats).where(chatIdentityCondition());
    const deleteSubChats = database.delete(subChats).where(inArray(subChats.chatId, owned));
    runMetadataWrite(database, 'subChats', deleteSubChats);
    runMetadataWrite(database, 'chats', database.delete(chats).where(chatIdentityCondition()));
    onDeleted(subChatIds);
  });
}
