import type Database from 'better-sqlite3';
import { AgentCapabilityError, type SessionReference } from '#shared/apps/errors.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { canonicalJson, isRecord, parseJson } from '#shared/json.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { toStorageError } from '../../database/agent-database.ts';
import type { AppAgentDatabaseManager } from '../../database/database-manager.ts';
import type { AssembledAgentDefinition } from '../../definitions/assemble-spec.ts';
import { requirePersisted } from '../../definitions/definition-repository.ts';
import type { AgentAcceptanceSnapshot } from '../../response-model.ts';
import { AgentSessionService, type AppAgentSession } from './agent-sessions.ts';

interface SessionTarget {
  readonly appId: string;
  readonly appSessionId: string;
}

export interface SessionCreationRequest {
  readonly clientRequestId: string;
  /** What the application keeps with the session, or null. */
  readonly state: unknown;
  readonly projectId?: string;
  readonly parentSession?: SessionReference;
}

interface AppContext {
  readonly appId: string;
  /** Throws once the application may no longer ask for anything. */
  readonly assertCurrent: () => void;
}

interface CreationOptions {
  readonly requestDigest: string;
  readonly installationId: string;
  /** The application's own agent. Without one, the host's agent answers. */
  readonly definition?: AssembledAgentDefinition;
}

interface SessionChange {
  readonly appId: string;
  readonly sessionId: string;
  readonly type: 'created' | 'updated' | 'deleted';
}

interface Deps {
  readonly databases: Pick<AppAgentDatabaseManager, 'forApp' | 'assertCurrentAccess'>;
  /** Returns the task to which a session belongs. */
  readonly findChatId?: (session: SessionReference) => string | undefined;
}

/** The sessions that applications have with their agents. No operation reaches those of another application. */
export class SessionCreationRepository {
  readonly #deps: Deps;
  readonly #turns = new KeyedMutex();
  readonly #changes = new Emitter<SessionChange>();

  /** Called after each change of a session. */
  readonly onChanged = this.#changes.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the session that an earlier request with the same id has created, or null. */
  replayCreation(
    appId: string,
    clientRequestId: string,
    requestDigest: string,
  ): AppAgentSession | null {
    const database = this.#open(appId);
    const creation = findCreation(database, clientRequestId);
    if (!creation) return null;
    if (creation.request_digest !== requestDigest) {
      const message = 'Session creation parameters changed';
      throw new AgentCapabilityError('IDEMPOTENCY_CONFLICT', message);
    }
    if (!new AgentSessionService(database).retrieve(creation.session_id)) {
      throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Admitted Session was deleted');
    }
    const session = parseJson(creation.result_json);
    if (isRecord(session)) return session as unknown as AppAgentSession;
    throw new AgentCapabilityError('STORAGE_CORRUPTED', 'Stored Session creation is invalid');
  }

  /** Tests whether a request with this id has created a session of an application's own agent. */
  hasCreation(appId: string, clientRequestId: string): boolean {
    const creation = findCreation(this.#open(appId), clientRequestId);
    return creation?.kind === 'agentDock';
  }

  /** Creates a session. A repeated request gets the session that the first one has created. */
  createBound(
    request: SessionCreationRequest,
    context: AppContext,
    { requestDigest, installationId, definition }: CreationOptions,
  ): AppAgentSession {
    const { clientRequestId } = request;
    let isReplay = false;
    const session = this.#write(context, (database) => {
      const earlier = this.replayCreation(context.appId, clientRequestId, requestDigest);
      if (earlier) {
        isReplay = true;
        return earlier;
      }
      const created = this.#create(database, request, definition);
      database
        .prepare(
          `INSERT INTO agent_session_creation_requests (
             client_request_id, request_digest, installation_id, session_id, result_json
           ) VALUES (?, ?, ?, ?, ?)`,
        )
        .run(clientRequestId, requestDigest, installationId, created.id, canonicalJson(created));
      return created;
    });
    if (!isReplay) this.#notify(context.appId, session.id, 'created');
    return session;
  }

  /** Creates the copy of a session. `commit` records the copy in the same transaction. */
  publishFork(
    request: Omit<SessionCreationRequest, 'clientRequestId'>,
    context: AppContext,
    {
      sessionId,
      definition,
      commit,
    }: {
      readonly sessionId: string;
      readonly definition?: AssembledAgentDefinition;
      readonly commit: (session: AppAgentSession, database: Database.Database) => void;
    },
  ): AppAgentSession {
    const session = this.#write(context, (database) => {
      const created = this.#create(database, request, definition, sessionId);
      commit(created, database);
      return created;
    });
    this.#notify(context.appId, session.id, 'created');
    return session;
  }

  #create(
    database: Database.Database,
    { state, projectId, parentSession }: Omit<SessionCreationRequest, 'clientRequestId'>,
    definition?: AssembledAgentDefinition,
    id?: string,
  ): AppAgentSession {
    const parentChatId = parentSession && this.#deps.findChatId?.(parentSession);
    if (parentSession && parentChatId === undefined) {
      throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Parent Session was not found');
    }
    const session = new AgentSessionService(database).create({
      id,
      agent: toAcceptance(definition),
      state,
      projectId,
      parentChatId,
    });
    if (definition) storeSnapshot(database, session.id, definition);
    return session;
  }

  list(
    appId: string,
    options?: Parameters<AgentSessionService['list']>[0],
  ): ReturnType<AgentSessionService['list']> {
    return new AgentSessionService(this.#open(appId)).list(options);
  }

  /** Returns a session, or undefined if the application has none with this id. */
  retrieve({
    appId,
    appSessionId,
    deadlineAt,
  }: SessionTarget & { readonly deadlineAt?: number }): AppAgentSession | undefined {
    assertInTime(deadlineAt);
    return new AgentSessionService(this.#open(appId)).retrieve(appSessionId);
  }

  requireSession({ appId, appSessionId }: SessionTarget): AppAgentSession {
    return new AgentSessionService(this.#open(appId)).require(appSessionId);
  }

  assertExisting(target: SessionTarget): void {
    this.requireSession(target);
  }

  /** Runs the work while nobody can delete the session. */
  withExisting<Result>(
    target: SessionTarget,
    work: (session: AppAgentSession) => Result | Promise<Result>,
  ): Promise<Result> {
    return this.runExclusive(target, () => work(this.requireSession(target)));
  }

  /** Returns the agent that the session has accepted, or undefined if the host's agent answers. */
  definitionFor({ appId, appSessionId }: SessionTarget): AssembledAgentDefinition | undefined {
    const text = this.#open(appId)
      .prepare<[string], string>(
        'SELECT snapshot_json FROM agent_session_definitions WHERE session_id = ?',
      )
      .pluck()
      .get(appSessionId);
    if (text === undefined) return undefined;
    const snapshot = parseJson(text);
    if (isRecord(snapshot) && canonicalJsonDigest(snapshot.spec) === snapshot.digest) {
      return snapshot as unknown as AssembledAgentDefinition;
    }
    throw new AgentCapabilityError('STORAGE_CORRUPTED', 'Stored Agent definition is corrupted');
  }

  /** Replaces what the application keeps with the session. */
  updateState(
    context: AppContext,
    change: Parameters<AgentSessionService['update']>[0],
  ): AppAgentSession {
    const session = this.#write(context, (database) =>
      new AgentSessionService(database).update(change),
    );
    this.#notify(context.appId, session.id, 'updated');
    return session;
  }

  /**
   * Gives the session the current version of its agent. The application's code describes it and may need the session for
   * that, so nothing is locked meanwhile. Throws `REVISION_CONFLICT` if the session has changed.
   */
  async refreshAgent(
    target: SessionTarget,
    {
      resolve,
      assertDefinitionCurrent,
      assertOriginCurrent,
    }: {
      readonly resolve: (state: unknown) => Promise<AssembledAgentDefinition>;
      readonly assertDefinitionCurrent: (definition: AssembledAgentDefinition) => void;
      readonly assertOriginCurrent: () => void;
    },
  ): Promise<{ readonly session: AppAgentSession; readonly definition: AssembledAgentDefinition }> {
    const { appId, appSessionId: sessionId } = target;
    const { state, revision: expectedRevision } = this.requireSession(target);
    const definition = await resolve(state);
    return this.runExclusive(target, () => {
      const assertCurrent = (): void => {
        assertDefinitionCurrent(definition);
        assertOriginCurrent();
      };
      const agent = toAcceptance(definition);
      let isNewVersion = false;
      const session = this.#write({ appId, assertCurrent }, (database) => {
        const sessions = new AgentSessionService(database);
        const known = sessions.require(sessionId);
        assertSameAgent(known.agent, agent);
        storeSnapshot(database, sessionId, definition);
        isNewVersion = canonicalJson(known.agent) !== canonicalJson(agent);
        if (!isNewVersion) return known;
        return sessions.acceptAgent({ sessionId, expectedRevision, agent });
      });
      if (isNewVersion) this.#notify(appId, sessionId, 'updated');
      return { session, definition };
    });
  }

  /**
   * Deletes a session that neither answers nor has a message to answer. `removeConversation` runs first: after a crash in
   * between, the application can delete the session again, while nobody could go on in a conversation without its session.
   */
  async deleteSession(
    {
      expectedRevision,
      deadlineAt,
      signal,
      ...target
    }: SessionTarget & {
      readonly expectedRevision: number;
      readonly deadlineAt: number;
      readonly signal?: AbortSignal;
    },
    removeConversation?: () => Promise<void>,
  ): Promise<void> {
    const { appId, appSessionId: sessionId } = target;
    await this.runExclusive(target, async () => {
      signal?.throwIfAborted();
      assertInTime(deadlineAt);
      const revision = { sessionId, expectedRevision };
      new AgentSessionService(this.#open(appId)).assertDeletable(revision);
      await removeConversation?.();
      this.#write({ appId, assertCurrent: () => {} }, (database) => {
        new AgentSessionService(database).delete(revision);
      });
    });
    this.#notify(appId, sessionId, 'deleted');
  }

  /** Runs the work while no other such work runs for the session. */
  async runExclusive<Result>(
    { appId, appSessionId }: SessionTarget,
    work: () => Result | Promise<Result>,
  ): Promise<Result> {
    const { databases } = this.#deps;
    databases.assertCurrentAccess();
    return this.#turns.run(canonicalJson([appId, appSessionId]), () => {
      databases.assertCurrentAccess();
      return work();
    });
  }

  #open(appId: string): Database.Database {
    this.#deps.databases.assertCurrentAccess();
    return this.#deps.databases.forApp(appId);
  }

  /** Commits the work only if the caller is still current at its end. */
  #write<Result>(
    { appId, assertCurrent }: AppContext,
    work: (database: Database.Database) => Result,
  ): Result {
    assertCurrent();
    const database = this.#open(appId);
    try {
      return database
        .transaction(() => {
          const result = work(database);
          assertCurrent();
          return result;
        })
        .immediate();
    } catch (error) {
      throw toStorageError(error);
    }
  }

  #notify(appId: string, sessionId: string, type: SessionChange['type']): void {
    this.#changes.emit({ appId, sessionId, type });
  }
}

interface CreationRow {
  readonly request_digest: string;
  readonly session_id: string;
  readonly result_json: string;
  readonly kind: string | null;
}

function findCreation(
  database: Database.Database,
  clientRequestId: string,
): CreationRow | undefined {
  return database
    .prepare<[string], CreationRow>(
      `SELECT request_digest, session_id, result_json, result_json ->> '$.kind' AS kind
       FROM agent_session_creation_requests WHERE client_request_id = ?`,
    )
    .get(clientRequestId);
}

/** Stores the definition too, so that requests can name it. */
export function storeSnapshot(
  database: Database.Database,
  sessionId: string,
  definition: AssembledAgentDefinition,
): void {
  const { origin, spec, digest } = definition;
  requirePersisted(database, { appId: origin.appId, spec, digest });
  database
    .prepare(
      `INSERT INTO agent_session_definitions (session_id, snapshot_json) VALUES (?, ?)
       ON CONFLICT (session_id) DO UPDATE SET snapshot_json = excluded.snapshot_json`,
    )
    .run(sessionId, canonicalJson(definition));
}

function toAcceptance(definition?: AssembledAgentDefinition): AgentAcceptanceSnapshot {
  if (!definition) return { source: 'host' };
  const { spec, digest } = definition;
  return { source: 'app', id: spec.id, version: spec.version, digest };
}

/** Throws unless both are versions of one agent, because a conversation never changes its agent. */
export function assertSameAgent(
  known: AgentAcceptanceSnapshot,
  agent: AgentAcceptanceSnapshot,
): void {
  const isSame =
    known.source === 'app'
      ? agent.source === 'app' && agent.id === known.id
      : agent.source === 'host';
  if (isSame) return;
  const message = 'Agent Session identity is incompatible with the conversation';
  throw new AgentCapabilityError('AGENT_HANDLE_REVOKED', message);
}

function assertInTime(deadlineAt = Infinity): void {
  if (Date.now() < deadlineAt) return;
  throw new AgentCapabilityError('DEADLINE_EXCEEDED', 'The session operation took too long');
}
