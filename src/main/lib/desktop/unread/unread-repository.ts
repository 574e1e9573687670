import type * as z from 'zod';
import {
  assertLocalIdentityScope,
  getChatIdentityScope,
  requireChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { prepared, writeTransaction } from '#main/lib/data/db/database.ts';
import { assertSubChatIdentityAccess, checkChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { captureDesktopUnreadChange, notifyDesktopUnreadChanged } from './unread-changes.ts';
import {
  addFinishedTurn,
  addReadTurns,
  type LocalRead,
  localReadSchema,
  mergeLocalRead,
  readUnreadState,
  type TurnAliases,
  turnAliasesSchema,
  type UnreadProjection,
  unreadProjectionSchema,
  type UnreadState,
  type UnreadView,
} from './unread-records.ts';

/** A finished turn that was sent to the user's other devices, under the names by which they know it. */
export interface PublishedCompletion {
  turnId: string;
  aliases: readonly string[];
  eventStreamId: string;
}

interface VisibleMessages {
  chatId: string;
  subChatId: string;
  messageIds: readonly string[];
}

export interface ChatReadState {
  state: UnreadState | undefined;
  /** Every id under which a read turn is known. */
  readCompletionIds: string[];
  /** True if the turn behind the activity has been read. */
  activityRead: boolean;
}

const projectionKey = 'projection';
const localReadKey = 'local-read';
const aliasesKey = 'turn-aliases';
/** The stream of the turns that end on this computer. */
const localStreamId = 'local';

/** Stores which finished turns the user has read, for each task. */
export class DesktopUnreadRepository {
  readonly #log: CategoryLogger;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  chatForSubChat(subChatId: string): string | undefined {
    return prepared<{ chatId: string }>(
      'SELECT chat_id AS chatId FROM sub_chats WHERE id = $subChatId',
    ).get({ subChatId })?.chatId;
  }

  /** Returns the ids of the unread tasks of the running operation's identity. */
  listUnreadChatIds(): string[] {
    const { identityKey } = requireChatIdentityScope();
    return prepared<{ id: string }>(
      `SELECT chats.id FROM desktop_unread_state AS state JOIN chats ON chats.id = state.chat_id
       WHERE state.key = '${projectionKey}' AND chats.identity_key = $identityKey
         AND state.value ->> 'terminalSeq' > state.value ->> 'taskReadThrough'`,
    )
      .all({ identityKey })
      .map(({ id }) => id);
  }

  /** Marks the task as unread because one of its turns has ended. */
  addFinishedTurn(chatId: string, turnId: string): void {
    if (!checkChatIdentityAccess(chatId)) return;
    writeTransaction(() => {
      const projection = this.#readProjection(chatId) ?? emptyProjection();
      this.#write(chatId, projectionKey, addFinishedTurn(projection, turnId));
    });
    notifyDesktopUnreadChanged(captureDesktopUnreadChange(chatId, 'finished'));
  }

  /** Records which turn an assistant message belongs to. */
  bindTurn(chatId: string, messageId: string, turnId: string): void {
    if (!checkChatIdentityAccess(chatId)) return;
    const hasChanged = writeTransaction(() => {
      const aliases = this.readAliases(chatId);
      if (aliases[messageId] === turnId) return false;
      const turns = new Set(this.#readProjection(chatId)?.turns.map(({ turn_id }) => turn_id));
      const kept = Object.entries(aliases).filter(([, known]) => turns.has(known));
      this.#write(chatId, aliasesKey, { ...Object.fromEntries(kept), [messageId]: turnId });
      return true;
    });
    if (!hasChanged) return;
    this.#log.debug('turn_alias', {
      status: 'bound',
      identity: getChatIdentityScope()?.identityKey.slice(0, 12),
      chatId: cut(chatId),
      eventStreamId: cut(this.#readProjection(chatId)?.eventStreamId ?? localStreamId),
      messageId: cut(messageId),
      turnId: cut(turnId),
    });
    notifyDesktopUnreadChanged(captureDesktopUnreadChange(chatId, 'aliases'));
  }

  /** Returns those of the ids that are assistant messages of the conversation. */
  visibleAssistantIds({ chatId, subChatId, messageIds }: VisibleMessages): string[] {
    if (messageIds.length === 0) return [];
    return prepared<{ id: string }>(
      `SELECT message_id AS id FROM messages
       WHERE chat_id = $chatId AND sub_chat_id = $subChatId AND role = 'assistant'
         AND message_id IN (SELECT value FROM json_each($ids))`,
    )
      .all({ chatId, subChatId, ids: JSON.stringify(messageIds) })
      .map(({ id }) => id);
  }

  /**
   * Marks the turns of the answers as read, with all earlier ones of the same conversation. Returns whether anything
   * was unread. `owner` names the account in the log.
   */
  localRead(chatId: string, owner: string, messageIds: readonly string[], reason: string): boolean {
    if (messageIds.length === 0 || !checkChatIdentityAccess(chatId)) return false;
    const hasChanged = writeTransaction(() => {
      const projection = this.readProjection(chatId);
      if (!projection || !readUnreadState(projection, 'task').isUnread) return false;
      const turnIds = this.#findReadTurns(chatId, messageIds);
      if (!projection.turns.some((turn) => !turn.read && turnIds.has(turn.turn_id))) return false;
      const local = addReadTurns(projection, this.#readLocal(chatId), turnIds);
      this.#write(chatId, localReadKey, local);
      this.readProjection(chatId);
      return true;
    });
    if (!hasChanged) return false;
    this.#log.debug('Answers marked as read', { chatId, owner: owner.slice(0, 12), reason });
    notifyDesktopUnreadChanged(captureDesktopUnreadChange(chatId, 'read'));
    return true;
  }

  /** Returns the finished turns of a task, including what was read here. Undefined if no turn has ended. */
  readProjection(chatId: string): UnreadProjection | undefined {
    const projection = this.#readProjection(chatId);
    if (!projection || projection.terminalSeq === 0) return undefined;
    const merged = mergeLocalRead(projection, this.#readLocal(chatId));
    if (merged !== projection) this.#write(chatId, projectionKey, merged);
    return merged;
  }

  /** Returns whether a task is unread, and under which ids its read turns are known. */
  readState(
    chatId: string,
    view: UnreadView,
    published: readonly PublishedCompletion[] = [],
    activityId?: string,
  ): ChatReadState {
    const projection = this.readProjection(chatId);
    if (!projection) return { state: undefined, readCompletionIds: [], activityRead: false };
    const completions = published.filter(
      ({ eventStreamId }) => eventStreamId === projection.eventStreamId,
    );
    const aliases = this.readAliases(chatId);
    const readTurns = new Set(projection.turns.flatMap((turn) => (turn.read ? turn.turn_id : [])));
    const readIds = new Set(readTurns);
    for (const completion of completions) {
      if (!readTurns.has(completion.turnId)) continue;
      for (const alias of completion.aliases) readIds.add(alias);
    }
    for (const [messageId, turnId] of Object.entries(aliases)) {
      if (readTurns.has(turnId)) readIds.add(messageId);
    }
    const activityTurn =
      activityId === undefined
        ? undefined
        : (completions.find((completion) => completion.aliases.includes(activityId))?.turnId ??
          aliases[activityId]);
    return {
      state: readUnreadState(projection, view),
      readCompletionIds: [...readIds],
      activityRead: activityTurn !== undefined && readTurns.has(activityTurn),
    };
  }

  readAliases(chatId: string): TurnAliases {
    return this.#read(chatId, aliasesKey, turnAliasesSchema) ?? {};
  }

  /** Finds the turns of the answers, of older answers in the same conversations, and of deleted answers. */
  #findReadTurns(chatId: string, messageIds: readonly string[]): Set<string> {
    const aliases = this.readAliases(chatId);
    const unseen = prepared<{ id: string }>(
      `SELECT message_id AS id FROM messages AS answer
       WHERE chat_id = $chatId AND message_id IN (SELECT value FROM json_each($known))
         AND sequence > coalesce((SELECT max(sequence) FROM messages AS seen
           WHERE seen.sub_chat_id = answer.sub_chat_id
             AND seen.message_id IN (SELECT value FROM json_each($seen))), -1)`,
    ).all({
      chatId,
      known: JSON.stringify(Object.keys(aliases)),
      seen: JSON.stringify(messageIds),
    });
    const unseenTurns = new Set(unseen.map(({ id }) => aliases[id]));
    return new Set(Object.values(aliases).filter((turnId) => !unseenTurns.has(turnId)));
  }

  #readProjection(chatId: string): UnreadProjection | undefined {
    return this.#read(chatId, projectionKey, unreadProjectionSchema);
  }

  #readLocal(chatId: string): LocalRead | undefined {
    return this.#read(chatId, localReadKey, localReadSchema);
  }

  #read<Value>(chatId: string, key: string, schema: z.ZodType<Value>): Value | undefined {
    const row = prepared<{ value: string }>(
      'SELECT value FROM desktop_unread_state WHERE chat_id = $chatId AND key = $key',
    ).get({ chatId, key });
    return row && schema.safeParse(parseJson(row.value)).data;
  }

  #write(chatId: string, key: string, value: unknown): void {
    prepared(
      `INSERT INTO desktop_unread_state (chat_id, key, value, created_at, updated_at)
       VALUES ($chatId, $key, $value, unixepoch(), unixepoch())
       ON CONFLICT (chat_id, key) DO UPDATE SET value = excluded.value, updated_at = unixepoch()`,
    ).run({ chatId, key, value: JSON.stringify(value) });
  }
}

function emptyProjection(): UnreadProjection {
  const readThrough = { taskReadThrough: 0, historyReadThrough: 0 };
  return { eventStreamId: localStreamId, terminalSeq: 0, ...readThrough, turns: [], revision: 0 };
}

/** Ids from other devices may be of any length. */
function cut(text: string): string {
  return text.slice(0, 256);
}

const log = createCategoryLogger('SessionUnread');
let repository: DesktopUnreadRepository | undefined;

export function createDesktopUnreadRepository(): DesktopUnreadRepository {
  repository ??= new DesktopUnreadRepository({ log });
  return repository;
}

/**
 * Marks the task of a conversation as unread and binds the answer's ids to the turn that has ended. A failure is only
 * logged: the answer itself has been stored.
 */
export function bindLocalUnreadTurn(
  subChatId: string,
  messageId: string,
  turnId: string,
  secondMessageId?: string,
): void {
  try {
    const unread = createDesktopUnreadRepository();
    const chatId = unread.chatForSubChat(subChatId);
    if (chatId === undefined) return;
    const scope: LocalIdentityScope | undefined = getChatIdentityScope();
    assertLocalIdentityScope(scope);
    assertSubChatIdentityAccess(subChatId, scope, chatId);
    unread.addFinishedTurn(chatId, turnId);
    unread.bindTurn(chatId, messageId, turnId);
    if (secondMessageId !== undefined) unread.bindTurn(chatId, secondMessageId, turnId);
  } catch (error) {
    const data = { subChatId, error: errorMessage(error) };
    log.warn('Completion turn mapping deferred', data);
  }
}
