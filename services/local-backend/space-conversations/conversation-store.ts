import type { SpaceMessage } from '#shared/spaces/conversation.ts';
import type { StateDatabase } from '../core/state-database.ts';

const schema = `
  CREATE TABLE IF NOT EXISTS conversations (
    spaceId TEXT PRIMARY KEY REFERENCES spaces ON DELETE CASCADE, revision INTEGER NOT NULL, answerId TEXT
  ) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS messages (
    id TEXT PRIMARY KEY, spaceId TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE, sequence INTEGER NOT NULL, revision INTEGER NOT NULL,
    threadId TEXT, authorId TEXT, answerId TEXT, value TEXT NOT NULL, UNIQUE (spaceId, sequence)
  );
  CREATE INDEX IF NOT EXISTS messages_revision ON messages (spaceId, revision);
  CREATE INDEX IF NOT EXISTS messages_answer ON messages (spaceId, answerId) WHERE answerId IS NOT NULL;
  CREATE TABLE IF NOT EXISTS commands (
    spaceId TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE, identityId TEXT NOT NULL, id TEXT NOT NULL,
    result TEXT NOT NULL, createdAt INTEGER NOT NULL, PRIMARY KEY (spaceId, identityId, id)
  ) WITHOUT ROWID;
`;

/** Stands for the answer that is still to come. */
const waiting = '';
/** A computer that was off repeats its commands when it is back. */
const commandDays = 30;
/** Answers can be long, and a page must stay small enough to be read at once. */
const maxPageLength = 4 * 1024 * 1024;

/** The fields that the store itself knows. */
type Position = 'sequence' | 'revision';
export type StoredMessage = Omit<SpaceMessage, Position>;

interface Row {
  value: string;
  sequence: number;
  revision: number;
}

export interface PageRange {
  limit: number;
  before?: number;
  afterRevision?: number;
  threadId?: string;
}

/** Keeps the conversations of all spaces. Each change of a message raises the revision of its conversation. */
export class ConversationStore {
  readonly #database: StateDatabase;

  constructor(database: StateDatabase) {
    this.#database = database;
    this.#database.define(schema);
    const oldest = Date.now() - commandDays * 24 * 60 * 60_000;
    this.#database.run('DELETE FROM commands WHERE createdAt < $oldest', { oldest });
  }

  /** Makes all changes of `work`, or none if it throws. */
  write<Result>(work: () => Result): Result {
    return this.#database.write(work);
  }

  revisionOf(spaceId: string): number {
    const query = 'SELECT revision FROM conversations WHERE spaceId = $spaceId';
    return this.#database.get<{ revision: number }>(query, { spaceId })?.revision ?? 0;
  }

  /** Adds a message at the end. `authorId` is the identity that has written one for the assistant, which then waits. */
  add(message: StoredMessage, authorId: string | null = null): void {
    const { messageId: id, spaceId, threadId } = message;
    this.#database.run(
      `INSERT INTO messages SELECT $id, $spaceId, COALESCE(MAX(sequence), 0) + 1, $revision, $threadId, $authorId,
       $answerId, $value FROM messages WHERE spaceId = $spaceId`,
      {
        id,
        spaceId,
        revision: this.#raiseRevision(spaceId),
        threadId,
        authorId,
        answerId: authorId === null ? null : waiting,
        value: JSON.stringify(message),
      },
    );
  }

  update(message: StoredMessage): void {
    const { messageId: id, spaceId, threadId } = message;
    const revision = this.#raiseRevision(spaceId);
    this.#database.run(
      'UPDATE messages SET value = $value, revision = $revision, threadId = $threadId WHERE id = $id',
      { id, revision, threadId, value: JSON.stringify(message) },
    );
  }

  /** Notes that a message has changed whose content is not stored yet. */
  touch(spaceId: string, id: string): void {
    const revision = this.#raiseRevision(spaceId);
    this.#database.run('UPDATE messages SET revision = $revision WHERE id = $id', { id, revision });
  }

  /** Returns whether any space has a message with this id. */
  hasMessage(id: string): boolean {
    return this.#database.get('SELECT 1 FROM messages WHERE id = $id', { id }) !== undefined;
  }

  find(spaceId: string, id: string): SpaceMessage | undefined {
    const query = 'SELECT * FROM messages WHERE id = $id AND spaceId = $spaceId';
    const row = this.#database.get<Row>(query, { id, spaceId });
    return row && toMessage(row);
  }

  /** Returns messages in the order of the conversation, or of their changes with `afterRevision`. */
  list(
    spaceId: string,
    { limit, before = Infinity, afterRevision, threadId }: PageRange,
  ): { messages: SpaceMessage[]; hasMore: boolean } {
    const isUpdate = afterRevision !== undefined;
    const rows = this.#database.all<Row>(
      `SELECT value, sequence, revision FROM messages WHERE spaceId = $spaceId AND sequence < $before
         AND revision > $afterRevision AND ($threadId IS NULL OR threadId = $threadId OR id = $threadId)
       ORDER BY ${isUpdate ? 'revision' : 'sequence DESC'} LIMIT $limit`,
      {
        spaceId,
        before: Number.isFinite(before) ? before : Number.MAX_SAFE_INTEGER,
        afterRevision: afterRevision ?? 0,
        threadId: threadId ?? null,
        limit: limit + 1,
      },
    );
    let length = 0;
    let count = 0;
    while (count < Math.min(limit, rows.length)) {
      length += rows[count]!.value.length;
      if (length > maxPageLength && count > 0) break;
      count += 1;
    }
    const messages = rows.slice(0, count).map(toMessage);
    return {
      messages: isUpdate ? messages : messages.toReversed(),
      hasMore: rows.length > count,
    };
  }

  /** Returns the messages that the assistant has not read yet, or those that an answer is for. */
  listFor(
    spaceId: string,
    answerId: string = waiting,
  ): { message: SpaceMessage; authorId: string }[] {
    const query =
      'SELECT * FROM messages WHERE spaceId = $spaceId AND answerId = $answerId ORDER BY sequence';
    return this.#database
      .all<Row & { authorId: string }>(query, { spaceId, answerId })
      .map((row) => ({ message: toMessage(row), authorId: row.authorId }));
  }

  /** Returns the ids of the assistant's latest answers, the newest first. */
  listAnswers(spaceId: string, limit: number): string[] {
    const query = `SELECT answerId FROM messages WHERE spaceId = $spaceId AND answerId > $waiting
      GROUP BY answerId ORDER BY MAX(sequence) DESC LIMIT $limit`;
    return this.#database
      .all<{ answerId: string }>(query, { spaceId, waiting, limit })
      .map(({ answerId }) => answerId);
  }

  /** Gives a waiting message to an answer. Without one, nobody will read it. */
  assign(id: string, answerId: string | null): void {
    this.#database.run('UPDATE messages SET answerId = $answerId WHERE id = $id', { id, answerId });
  }

  /** Returns the answer that the assistant is writing. */
  answerOf(spaceId: string): string | undefined {
    const query = 'SELECT answerId FROM conversations WHERE spaceId = $spaceId';
    return (
      this.#database.get<{ answerId: string | null }>(query, { spaceId })?.answerId ?? undefined
    );
  }

  setAnswer(spaceId: string, answerId: string | null): void {
    const update = 'UPDATE conversations SET answerId = $answerId WHERE spaceId = $spaceId';
    this.#database.run(update, { spaceId, answerId });
  }

  /** Returns the spaces whose assistants have something to do. */
  listBusy(): string[] {
    const query = `SELECT spaceId FROM conversations WHERE answerId IS NOT NULL
      UNION SELECT spaceId FROM messages WHERE answerId = $waiting`;
    return this.#database.all<{ spaceId: string }>(query, { waiting }).map((row) => row.spaceId);
  }

  findResult(spaceId: string, identityId: string, id: string): string | undefined {
    const query =
      'SELECT result FROM commands WHERE spaceId = $spaceId AND identityId = $identityId AND id = $id';
    return this.#database.get<{ result: string }>(query, { spaceId, identityId, id })?.result;
  }

  saveResult(spaceId: string, identityId: string, id: string, result: string): void {
    this.#database.run(
      'INSERT OR REPLACE INTO commands VALUES ($spaceId, $identityId, $id, $result, $createdAt)',
      { spaceId, identityId, id, result, createdAt: Date.now() },
    );
  }

  #raiseRevision(spaceId: string): number {
    const row = this.#database.get<{ revision: number }>(
      `INSERT INTO conversations VALUES ($spaceId, 1, NULL)
       ON CONFLICT DO UPDATE SET revision = revision + 1 RETURNING revision`,
      { spaceId },
    );
    return row!.revision;
  }
}

/** Returns what is left of a message that nobody can read any more. */
export function toRemoved(message: SpaceMessage): StoredMessage {
  const { structuredContent: _content, editedAt: _editedAt, ...rest } = message;
  return { ...rest, text: '', files: [], reactions: [], visibility: 'removed' };
}

function toMessage({ value, sequence, revision }: Row): SpaceMessage {
  return { ...(JSON.parse(value) as StoredMessage), sequence, revision };
}
