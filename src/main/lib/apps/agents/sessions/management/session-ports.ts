import type Database from 'better-sqlite3';
import * as z from 'zod';
import { AgentCapabilityError, type SessionReference } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { invalidRequest } from '../../capability-requests.ts';
import type { NativeDeskSessionManagementRepository } from './desk/desk-management.ts';
import type { ManagementEntry } from './session-management.ts';
import { decodeCursor, encodeCursor } from './requests.ts';

/** The sessions of an application that can be listed, in the order of their creation. */
export class AppSessionIndex {
  readonly #database: Database.Database;

  constructor(database: Database.Database) {
    this.#database = database;
  }

  /** Returns the ids after the given one, the newest first. */
  list({
    limit,
    agentId = null,
    startingAfter,
  }: {
    readonly limit: number;
    readonly agentId?: string | null;
    readonly startingAfter?: string;
  }): { readonly ids: readonly string[]; readonly hasMore: boolean } {
    if (!Number.isSafeInteger(limit) || limit < 1 || limit > 100) {
      throw invalidRequest('Invalid Session page limit', 'limit');
    }
    const after =
      startingAfter === undefined
        ? undefined
        : this.#query('id = $id', { agentId, id: startingAfter, count: 1 })[0];
    if (startingAfter !== undefined && !after) {
      throw invalidRequest('Session cursor is outside this application or filter', 'startingAfter');
    }
    const rows = this.#query('($id IS NULL OR (created_at, id) < ($createdAt, $id))', {
      agentId,
      id: after?.id ?? null,
      createdAt: after?.created_at ?? null,
      count: limit + 1,
    });
    return { ids: rows.slice(0, limit).map(({ id }) => id), hasMore: rows.length > limit };
  }

  #query(condition: string, values: object): { id: string; created_at: string }[] {
    return this.#database
      .prepare<object, { id: string; created_at: string }>(
        `SELECT id, created_at FROM agent_sessions
         WHERE ${condition} AND ($agentId IS NULL OR agent_id = $agentId)
           AND (kind = 'agentDock' OR (kind = 'desk' AND id IN (
             SELECT session_id FROM agent_session_native_bindings WHERE creation_status = 'accepted')))
         ORDER BY created_at DESC, id DESC LIMIT $count`,
      )
      .all(values);
  }
}

const cursorSchema = z.strictObject({
  version: z.literal(1),
  scope: z.string(),
  cursor: z.string().min(1),
});

/** Returns the text with which an application continues a list. `scope` names the list. */
export function encodeSessionListCursor(scope: string, cursor: string): string {
  return encodeCursor({ version: 1, scope, cursor });
}

export function decodeSessionListCursor(
  text: string | undefined,
  scope: string,
): string | undefined {
  if (text === undefined) return undefined;
  const place = decodeCursor(cursorSchema, text);
  if (place?.scope === scope) return place.cursor;
  const message = 'Session cursor is outside this application, installation or filter';
  throw invalidRequest(message, 'cursor');
}

/** Knows whose session an id names. */
interface SessionBindings {
  readonly reference: (
    sessionId: string,
  ) => (SessionReference & { readonly appId?: string }) | undefined;
  readonly read: (
    sessionId: string,
  ) =>
    | { readonly kind: SessionReference['kind']; readonly createdBy?: { readonly appId: string } }
    | undefined;
}

interface DeskPortDeps {
  readonly management: NativeDeskSessionManagementRepository;
  readonly bindings: SessionBindings;
  readonly subscribe: (appId: string, listener: () => void) => Dispose;
  readonly deleteSession: (
    creator: AppScope,
    request: { readonly sessionId: string; readonly expectedRevision: number },
  ) => Promise<void>;
}

/** What the runtime of applications does with the sessions that they have opened in tasks. */
export class DeskSessionManagementPort {
  readonly #deps: DeskPortDeps;

  constructor(deps: DeskPortDeps) {
    this.#deps = deps;
  }

  listDeskItems(creator: AppScope, query?: unknown): readonly ManagementEntry[] {
    return this.#deps.management.list(creator, query).data;
  }

  subscribeDeskChanged(appId: string, listener: () => void): Dispose {
    return this.#deps.subscribe(appId, listener);
  }

  renameDesk(
    creator: AppScope,
    sessionId: string,
    title: string | null,
    expectedRevision: number,
  ): ManagementEntry {
    return this.#deps.management.update(creator, { sessionId, expectedRevision, title });
  }

  setDeskArchived(
    creator: AppScope,
    sessionId: string,
    archived: boolean,
    expectedRevision: number,
  ): ManagementEntry {
    return this.#deps.management.update(creator, { sessionId, expectedRevision, archived });
  }

  deleteDesk(creator: AppScope, sessionId: string, expectedRevision: number): Promise<void> {
    return this.#deps.deleteSession(creator, { sessionId, expectedRevision });
  }

  sessionKind(sessionId: string): SessionReference['kind'] | undefined {
    return this.#deps.bindings.read(sessionId)?.kind;
  }

  /** Returns null unless the application has opened the session. */
  deskSession(appId: string, sessionId: string): ReturnType<SessionBindings['read']> | null {
    const binding = this.#deps.bindings.read(sessionId);
    return binding?.kind === 'desk' && binding.createdBy?.appId === appId ? binding : null;
  }

  /** Throws unless all sessions are those of the application's own agent. */
  references(appId: string, sessionIds: readonly string[]): ReadonlyMap<string, SessionReference> {
    return new Map(
      sessionIds.map((sessionId) => {
        const session = this.#deps.bindings.reference(sessionId);
        if (session?.kind === 'agentDock' && session.appId === appId) return [sessionId, session];
        const message = 'The session belongs to another owner';
        throw new AgentCapabilityError('SESSION_NOT_FOUND', message, { param: 'sessionId' });
      }),
    );
  }
}

interface StreamContext {
  readonly appId: string;
  readonly installationId: string;
  readonly worker: object;
  readonly session?: SessionReference;
  readonly assertCurrent?: () => void;
  readonly signal?: AbortSignal;
}

interface StreamRequest extends Omit<StreamContext, 'signal'> {
  readonly ownerId: string;
}

/** The open streams between the host and applications. */
interface StreamRegistry {
  readonly open: (request: StreamRequest) => Promise<unknown>;
  readonly next: (
    request: StreamRequest & { readonly streamId: string; readonly signal?: AbortSignal },
  ) => Promise<unknown>;
  readonly return: (request: StreamRequest & { readonly streamId: string }) => Promise<unknown>;
}

/** Lets an application read streams of the host on behalf of a session. */
export function createSessionStreamPort(
  ownerId: string,
  streams: StreamRegistry,
  /** Returns the application that follows the changes of a desk session. */
  findDeskChangesOwner?: (sessionId: string) => string | undefined,
  mode: 'desk-agent-dock' | 'native' = 'desk-agent-dock',
) {
  const isAttached = (appId: string, session: SessionReference): boolean => {
    if (session.kind === 'native') return mode === 'native';
    if (session.kind === 'agentDock') return false;
    if (!findDeskChangesOwner) {
      const message = 'Desk Session changes owner is unavailable';
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
    }
    const owner = findDeskChangesOwner(session.sessionId);
    return owner !== undefined && owner !== appId;
  };
  const toRequest = (context: StreamContext): StreamRequest => {
    const { appId, installationId, worker, session, assertCurrent } = context;
    assertCurrent?.();
    return {
      ownerId,
      appId,
      installationId,
      worker,
      ...(session && isAttached(appId, session) && { session }),
      ...(assertCurrent && { assertCurrent }),
    };
  };
  type Target = { readonly streamId: string };
  return {
    open: async (context: StreamContext) => streams.open(toRequest(context)),
    next: async ({ streamId }: Target, context: StreamContext) =>
      streams.next({
        ...toRequest(context),
        streamId,
        ...(context.signal && { signal: context.signal }),
      }),
    return: async ({ streamId }: Target, context: StreamContext) =>
      streams.return({ ...toRequest(context), streamId }),
  };
}
