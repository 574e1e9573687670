import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import type { ChatForks, ForkOptions } from '#main/lib/chat-sessions/lifecycle/chat-forks.ts';
import type { ChatDeletion } from '#main/lib/chat-sessions/lifecycle/chat-deletion.ts';
import { isConversationForkCheckpointAvailable } from '#main/lib/chat-sessions/lifecycle/fork-checkpoint.ts';
import { createExecutionFields } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { listIncompleteChats } from '#main/lib/data/chats/incomplete-chats.ts';
import { getChatRow, getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import type { ForkTarget } from '#shared/chats/chat-requests.ts';
import { forkCheckpointSchema } from '#shared/chats/fork-checkpoint.ts';
import { errorMessage } from '#shared/errors.ts';
import { canonicalJson, isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppAgentDatabases } from '../database/database-manager.ts';
import { type ForkRecord, readSnapshot, writeStage } from './fork-records.ts';
import { readForkSource, requireForkCheckpoint } from './fork-source.ts';
import type { AppAgentSession } from '../sessions/own-agent/agent-sessions.ts';
import type { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';

const deletionTimeoutMs = 10_000;

/** What application code says about a copy. Without `state`, the copy begins with that of its source. */
export const forkRequestSchema = z.strictObject({
  responseId: z.string().min(1).max(256),
  clientRequestId: z.string().trim().min(1).max(256),
  state: z.json().optional(),
});

interface Deps {
  readonly databases: AppAgentDatabases;
  readonly sessions: Pick<
    SessionCreationRepository,
    'retrieve' | 'requireSession' | 'definitionFor' | 'publishFork' | 'deleteSession'
  >;
  readonly chats: Pick<ChatForks, 'forkConversationFromMessage'>;
  readonly deletion: Pick<ChatDeletion, 'permanentlyDeleteChatWithCleanup'>;
  readonly log: Pick<CategoryLogger, 'warn'>;
}

/** The answers from which a session can be forked, and the one from which it was forked itself. */
export interface ForkPresentation {
  readonly forkPoints: readonly { readonly messageId: string; readonly responseId: string }[];
  readonly forkSource?: {
    readonly sessionId: string;
    readonly messageId: string;
    readonly name: null;
  };
}

export interface ForkRequest {
  readonly responseId: string;
  /** A repeated request gets the session that the first one has created. */
  readonly clientRequestId: string;
  /** What the application keeps with the new session. */
  readonly state: unknown;
}

/** Who asks for a fork, and for how long. */
export interface ForkContext {
  readonly appId: string;
  readonly installationId: string;
  /** In epoch milliseconds. */
  readonly deadlineAt: number;
  readonly signal?: AbortSignal;
  readonly assertCurrent?: () => void;
}

interface ForkJob {
  readonly clientRequestId: string;
  readonly requestDigest: string;
  readonly source: AppAgentSession;
  /** Empty for an answer to the user, which belongs to no response. */
  readonly responseId: string;
  readonly target: ForkTarget;
  readonly state: unknown;
  readonly copy: (options: ForkOptions) => Promise<ChatRecord>;
}

/**
 * Continues a session of an application's agent from an earlier answer in a session of its own. A fork that a crash has
 * cut is finished or removed when it is asked for again.
 */
export class ResponseForkService {
  readonly #deps: Deps;
  readonly #requests = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  presentation(appId: string, sessionId: string): ForkPresentation {
    const database = this.#deps.databases.forApp(appId);
    const responses = database
      .prepare<[string], { id: string; chat_id: string; sub_chat_id: string; checkpoint: string }>(
        `SELECT id, chat_id, sub_chat_id, response_json -> '$.forkCheckpoint' AS checkpoint
         FROM agent_responses
         WHERE app_session_id = ? AND status = 'completed' AND checkpoint IS NOT NULL
         ORDER BY created_at, id`,
      )
      .all(sessionId);
    const forkPoints = responses.flatMap((response) => {
      const { data } = forkCheckpointSchema.safeParse(parseJson(response.checkpoint));
      if (!data) return [];
      const { messageId } = data;
      const target = { chatId: response.chat_id, subChatId: response.sub_chat_id, messageId };
      const isAvailable = isConversationForkCheckpointAvailable(target, data);
      return isAvailable ? [{ messageId, responseId: response.id }] : [];
    });
    const origin = database
      .prepare<[string], Pick<ForkRecord, 'source_session_id' | 'snapshot_json'>>(
        'SELECT source_session_id, snapshot_json FROM agent_response_forks WHERE target_session_id = ?',
      )
      .get(sessionId);
    if (!origin) return { forkPoints };
    const { messageId } = readSnapshot(origin.snapshot_json);
    return {
      forkPoints,
      forkSource: { sessionId: origin.source_session_id, messageId, name: null },
    };
  }

  /** Returns the state with which a fork of the session starts. A repeated request starts with that of the first one. */
  state(appId: string, sessionId: string, clientRequestId?: string): unknown {
    const record = clientRequestId && this.#find(appId, clientRequestId);
    if (!record) {
      const source = this.#deps.sessions.retrieve({ appId, appSessionId: sessionId });
      if (source) return source.state;
      const message = 'Fork source Session is unavailable';
      throw new AgentCapabilityError('SESSION_NOT_FOUND', message);
    }
    if (record.source_session_id !== sessionId) {
      throw new AgentCapabilityError('IDEMPOTENCY_CONFLICT', 'Fork request source changed');
    }
    return readSnapshot(record.snapshot_json).state;
  }

  /** Returns the session that an earlier request with the same id has created. */
  replay(record: ForkRecord, requestDigest: string, context: ForkContext): AppAgentSession {
    if (record.request_digest !== requestDigest) {
      throw new AgentCapabilityError('IDEMPOTENCY_CONFLICT', 'Fork request parameters changed');
    }
    if (record.installation_id !== context.installationId) {
      const message = 'Fork belongs to another installation';
      throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
    }
    const result = parseJson(record.result_json ?? '');
    if (record.stage !== 'published' || !isRecord(result)) {
      const message = 'Fork result has not been confirmed';
      throw new AgentCapabilityError('RESPONSE_UNAVAILABLE', message);
    }
    const target = { appId: context.appId, appSessionId: record.target_session_id };
    if (!this.#deps.sessions.retrieve(target)) {
      throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Fork target Session was deleted');
    }
    this.assertCurrent(context);
    return result as unknown as AppAgentSession;
  }

  assertCurrent({ assertCurrent, signal, deadlineAt }: ForkContext): void {
    assertCurrent?.();
    if (signal?.aborted) {
      throw new AgentCapabilityError('INVOCATION_CANCELLED', 'Fork invocation was cancelled');
    }
    if (deadlineAt > Date.now()) return;
    throw new AgentCapabilityError('DEADLINE_EXCEEDED', 'Fork invocation deadline exceeded');
  }

  /** Forks a session from a completed response, with the model that gave it. */
  async fork(
    { responseId, clientRequestId, state }: ForkRequest,
    context: ForkContext,
  ): Promise<AppAgentSession> {
    const { appId } = context;
    return this.#requests.run(canonicalJson([appId, clientRequestId]), async () => {
      this.assertCurrent(context);
      const requestDigest = canonicalJsonDigest({ responseId, state });
      const known = await this.#settle(context, clientRequestId);
      if (known) return this.replay(known, requestDigest, context);
      const response = readForkSource(this.#deps.databases.forApp(appId), responseId);
      const checkpoint = requireForkCheckpoint(response);
      const { chatId, subChatId, appSessionId } = response;
      const target = { chatId, subChatId, messageId: checkpoint.messageId };
      const { session } = await this.#copy(context, {
        clientRequestId,
        requestDigest,
        source: this.#deps.sessions.requireSession({ appId, appSessionId }),
        responseId,
        target,
        state,
        copy: (options) =>
          this.#deps.chats.forkConversationFromMessage(target, { ...options, checkpoint }),
      });
      return session;
    });
  }

  /** Forks a session from the answer that the user has chosen in its conversation. `copy` makes the new task. */
  async forkTask(target: ForkTarget, copy: ForkJob['copy']): Promise<ChatRecord> {
    const { sessions } = this.#deps;
    const owner = agentExecutionOwner.read(getChatRow(target.chatId));
    const session = { appId: String(owner?.appId), appSessionId: String(owner?.appSessionId) };
    const source = sessions.requireSession(session);
    const { forkPoints } = this.presentation(session.appId, source.id);
    const { chat } = await this.#copy(
      {
        appId: session.appId,
        installationId: sessions.definitionFor(session)?.origin.installationId ?? '',
        deadlineAt: Infinity,
      },
      {
        clientRequestId: randomUUID(),
        requestDigest: canonicalJsonDigest(target),
        source,
        responseId:
          forkPoints.find(({ messageId }) => messageId === target.messageId)?.responseId ?? '',
        target,
        state: source.state,
        copy,
      },
    );
    return chat;
  }

  async #copy(
    context: ForkContext,
    { clientRequestId, requestDigest, source, responseId, target, state, copy }: ForkJob,
  ): Promise<{ readonly session: AppAgentSession; readonly chat: ChatRecord }> {
    const { databases, sessions } = this.#deps;
    const { appId, installationId } = context;
    const sessionId = randomUUID();
    const ids = { chatId: createRecordId(), subChatId: createRecordId() };
    const snapshot = { state, messageId: target.messageId };
    databases
      .forApp(appId)
      .prepare(
        `INSERT INTO agent_response_forks (
           client_request_id, request_digest, installation_id, source_session_id, source_response_id,
           target_session_id, target_kind, target_chat_id, target_sub_chat_id, stage, snapshot_json,
           created_at
         ) VALUES (?, ?, ?, ?, ?, ?, 'agentDock', ?, ?, 'preparing', ?, ?)`,
      )
      .run(
        clientRequestId,
        requestDigest,
        installationId,
        source.id,
        responseId,
        sessionId,
        ids.chatId,
        ids.subChatId,
        canonicalJson(snapshot),
        new Date().toISOString(),
      );
    const publish = (): AppAgentSession => {
      const definition = sessions.definitionFor({ appId, appSessionId: source.id });
      const { projectId } = source;
      return sessions.publishFork(
        { state, ...(projectId !== null && { projectId }) },
        { appId, assertCurrent: () => this.assertCurrent(context) },
        {
          sessionId,
          ...(definition && { definition }),
          commit: (created, database) =>
            writeStage(database, clientRequestId, 'native_committed', created),
        },
      );
    };
    let session: AppAgentSession | undefined;
    try {
      const chat = await copy({
        ids,
        fields: createExecutionFields({ appId, agent: source.agent, appSessionId: sessionId }),
        beforePublish: () => void (session = publish()),
      });
      writeStage(databases.forApp(appId), clientRequestId, 'published', session!);
      return { session: session!, chat };
    } catch (error) {
      await this.#withdraw(appId, this.#find(appId, clientRequestId)!).catch((cause: unknown) => {
        this.#deps.log.warn('Failed to remove an incomplete fork', { error: errorMessage(cause) });
      });
      throw error;
    }
  }

  /** Returns the record of a fork that has ended. One that a crash has cut is finished or removed first. */
  async #settle({ appId }: ForkContext, clientRequestId: string): Promise<ForkRecord | undefined> {
    const record = this.#find(appId, clientRequestId);
    if (!record || record.stage === 'published') return record;
    const { target_chat_id: chatId, target_sub_chat_id: subChatId } = record;
    const isCopied = getSubChatById(subChatId) !== null && !listIncompleteChats().includes(chatId);
    if (isCopied && record.result_json !== null) {
      writeStage(this.#deps.databases.forApp(appId), clientRequestId, 'published');
      return this.#find(appId, clientRequestId);
    }
    await this.#withdraw(appId, record);
    return undefined;
  }

  /** Removes what a fork has left, so that it can be tried again. */
  async #withdraw(appId: string, record: ForkRecord): Promise<void> {
    const { databases, sessions, deletion } = this.#deps;
    await deletion.permanentlyDeleteChatWithCleanup(record.target_chat_id);
    const target = { appId, appSessionId: record.target_session_id };
    const session = sessions.retrieve(target);
    if (session) {
      const deadlineAt = Date.now() + deletionTimeoutMs;
      await sessions.deleteSession({ ...target, expectedRevision: session.revision, deadlineAt });
    }
    databases
      .forApp(appId)
      .prepare('DELETE FROM agent_response_forks WHERE client_request_id = ?')
      .run(record.client_request_id);
  }

  #find(appId: string, clientRequestId: string): ForkRecord | undefined {
    return this.#deps.databases
      .forApp(appId)
      .prepare<[string], ForkRecord>(
        'SELECT * FROM agent_response_forks WHERE client_request_id = ?',
      )
      .get(clientRequestId);
  }
}

/** Returns the application whose agent works in a task, if there is one. */
export function findAgentTaskBinding(chatId: string): { readonly appId: string } | undefined {
  const { appId } = agentExecutionOwner.read(getChatRow(chatId)) ?? {};
  return typeof appId === 'string' ? { appId } : undefined;
}
