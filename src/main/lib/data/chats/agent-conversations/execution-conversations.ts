import { and, asc, eq, inArray, not } from 'drizzle-orm';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { canonicalJson, isRecord } from '#shared/json.ts';
import { getDatabase } from '../../db/database.ts';
import { runMetadataWrite } from '../../db/metadata-write.ts';
import { chatIdentityCondition, identityTransaction } from '../../ownership.ts';
import { projects } from '../../projects/schema.ts';
import { agentExecutionOwner, awarenessDisabled } from '../core/chat-fields.ts';
import { notifyManagedConversationChanged } from '../core/conversation-changes.ts';
import { ChatFields } from '../core/define-chat-field.ts';
import { isIncomplete } from '../incomplete-chats.ts';
import { chats, subChats } from '../schema.ts';

/** The session of an application whose agent works in a chat. */
export interface ExecutionOwner {
  readonly appId: string;
  /** Names the agent: the host's own, or one version of an application's. */
  readonly agent: { readonly source: string; readonly id?: string };
  readonly appSessionId: string;
}

export interface ExecutionIdentity {
  readonly chatId: string;
  readonly subChatId: string;
}

export interface ExecutionTarget extends ExecutionIdentity {
  readonly cwd: string;
}

interface OwnedTarget {
  readonly identity: ExecutionIdentity;
  readonly owner: ExecutionOwner;
}

/** Reports that a chat does not belong to the session that asks for it. Nothing was changed. */
export class AgentExecutionTargetConflictError extends AgentCapabilityError {
  constructor() {
    super('AGENT_HANDLE_REVOKED', 'The conversation belongs to another Agent Session');
  }
}

/** Returns the fields that mark a chat as the workplace of the session's agent, which does not use the user's memory. */
export function createExecutionFields({ appId, agent, appSessionId }: ExecutionOwner): ChatFields {
  return new ChatFields()
    .set(awarenessDisabled, true)
    .set(agentExecutionOwner, { appId, agent, appSessionId });
}

/** Returns whether the chat is marked for exactly this owner. The chat's other fields do not matter. */
export function hasExactExecutionExt(ext: string | null, owner: ExecutionOwner): boolean {
  const marks = (fields: ChatFields): string =>
    canonicalJson([fields.get(awarenessDisabled) ?? null, fields.get(agentExecutionOwner) ?? null]);
  return marks(new ChatFields(ext)) === marks(createExecutionFields(owner));
}

/** Reads the chats in which the agents of applications work. */
export class AgentExecutionConversationRepository {
  readTarget({ chatId, subChatId }: ExecutionIdentity) {
    return getDatabase()
      .select({
        chatId: chats.id,
        subChatId: subChats.id,
        projectPath: projects.path,
        worktreePath: chats.worktreePath,
        chatType: chats.chatType,
        subChatMode: subChats.mode,
        deletedAt: chats.deletedAt,
        ext: chats.ext,
      })
      .from(chats)
      .innerJoin(subChats, eq(subChats.chatId, chats.id))
      .innerJoin(projects, eq(projects.id, chats.projectId))
      .where(and(eq(chats.id, chatId), eq(subChats.id, subChatId), chatIdentityCondition()))
      .get();
  }

  /** Returns the owner's chat, which leaves the trash. Returns null if it does not exist. */
  restoreOwnedTarget({ identity, owner }: OwnedTarget): ExecutionTarget | null {
    const { chatId, subChatId } = identity;
    const target = identityTransaction(() => {
      const row = this.readTarget(identity);
      if (!row) return null;
      const cwd = row.worktreePath ?? row.projectPath;
      if (row.chatType !== 'task' || !hasExactExecutionExt(row.ext, owner) || !cwd) {
        throw new AgentExecutionTargetConflictError();
      }
      if (row.deletedAt) {
        const restore = getDatabase().update(chats).set({ deletedAt: null });
        runMetadataWrite(getDatabase(), 'chats', restore.where(eq(chats.id, chatId)));
      }
      return { cwd, wasDeleted: row.deletedAt !== null };
    });
    if (!target) return null;
    if (target.wasDeleted) notifyManagedConversationChanged(chatId, 'unarchived');
    return Object.freeze({ chatId, subChatId, cwd: target.cwd });
  }

  /** Returns the trimmed titles by chat id. Throws if one of the chats belongs to another owner. */
  getTitles(targets: readonly OwnedTarget[]): Map<string, string | null> {
    const rows = this.#readOwned(targets);
    return new Map(rows.map(({ id, name }) => [id, name?.trim() || null]));
  }

  /** Finds the chat of an application's session, whichever version of the agent has worked there. */
  find({
    appId,
    appSessionId,
  }: Omit<ExecutionOwner, 'agent'>): (ExecutionIdentity & { ext: string | null }) | undefined {
    return getDatabase()
      .select({ chatId: chats.id, subChatId: subChats.id, ext: chats.ext })
      .from(chats)
      .innerJoin(subChats, eq(subChats.chatId, chats.id))
      .where(
        and(
          chatIdentityCondition(),
          eq(agentExecutionOwner.memberSql('appSessionId'), appSessionId),
          eq(agentExecutionOwner.memberSql('appId'), appId),
          not(isIncomplete()),
        ),
      )
      .orderBy(asc(chats.createdAt), asc(chats.id), asc(subChats.createdAt), asc(subChats.id))
      .get();
  }

  #readOwned(targets: readonly OwnedTarget[]) {
    if (targets.length === 0) return [];
    const owners = new Map(targets.map(({ identity, owner }) => [identity.chatId, owner]));
    const { id, name, version, chatType, ext } = chats;
    const rows = getDatabase()
      .select({ id, name, version, chatType, ext })
      .from(chats)
      .where(and(inArray(id, [...owners.keys()]), chatIdentityCondition()))
      .all();
    const isOwned = (row: (typeof rows)[number]): boolean =>
      row.chatType === 'task' && hasExactExecutionExt(row.ext, owners.get(row.id)!);
    if (!rows.every(isOwned)) throw new AgentExecutionTargetConflictError();
    return rows;
  }
}

interface Deps {
  /** Creates an ordinary task with a working directory of its own. */
  createChat: (chat: {
    name?: string;
    prompt?: string;
    fields: ChatFields;
  }) => Promise<ExecutionIdentity>;
  repository?: AgentExecutionConversationRepository;
}

/** Gives each session of an application's agent one conversation, in which all its turns run. */
export class AgentExecutionConversations {
  readonly #createChat: Deps['createChat'];
  readonly #repository: AgentExecutionConversationRepository;
  readonly #sessions = new KeyedMutex();

  constructor({ createChat, repository = new AgentExecutionConversationRepository() }: Deps) {
    this.#createChat = createChat;
    this.#repository = repository;
  }

  /** Returns the session's conversation, creating it or taking it out of the trash. `title` names a new one. */
  ensure({ title, ...owner }: ExecutionOwner & { title?: string }): Promise<ExecutionTarget> {
    const { appId, appSessionId } = owner;
    return this.#sessions.run(JSON.stringify([appId, appSessionId]), async () => {
      const known = this.#repository.find(owner);
      if (known) this.#adoptNewVersion(known, owner);
      const identity =
        known ??
        (await this.#createChat({
          name: title,
          prompt: title,
          fields: createExecutionFields(owner),
        }));
      const target = this.#repository.restoreOwnedTarget({ identity, owner });
      if (!target) throw notFound();
      return target;
    });
  }

  /** Returns the session's conversation. Throws `AGENT_CONVERSATION_NOT_FOUND` if it has none or is in the trash. */
  getExisting(owner: ExecutionOwner): ExecutionTarget {
    const known = this.#repository.find(owner);
    const row = known && this.#repository.readTarget(known);
    const cwd = row?.worktreePath ?? row?.projectPath;
    if (!known || !row || row.deletedAt || !cwd) throw notFound();
    if (!isSameAgent(known.ext, owner)) throw new AgentExecutionTargetConflictError();
    return Object.freeze({ chatId: known.chatId, subChatId: known.subChatId, cwd });
  }

  /** An application's update changes the version of its agent, which goes on in the same conversation. */
  #adoptNewVersion(
    { chatId, ext }: ExecutionIdentity & { ext: string | null },
    owner: ExecutionOwner,
  ): void {
    if (hasExactExecutionExt(ext, owner) || !isSameAgent(ext, owner)) return;
    const { appId, agent, appSessionId } = owner;
    agentExecutionOwner.write(chatId, { appId, agent, appSessionId });
  }
}

function isSameAgent(ext: string | null, { agent }: ExecutionOwner): boolean {
  const known = agentExecutionOwner.read({ ext })?.agent;
  return isRecord(known) && known.source === agent.source && known.id === agent.id;
}

function notFound(): AgentCapabilityError {
  return new AgentCapabilityError(
    'AGENT_CONVERSATION_NOT_FOUND',
    'The Agent Session has no conversation',
  );
}
