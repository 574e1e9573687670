import { randomUUID } from 'node:crypto';
import { errorCode } from '#shared/errors.ts';

type Call = (capability: string, operation: string, payload: unknown) => Promise<unknown>;
type Listener = (value: unknown) => void;

interface Session {
  readonly id: string;
  readonly state: unknown;
  readonly revision: number;
}

/** Returns the half of the SDK that works with the application's agent. */
export function createAgentApi(
  callCapability: Call,
  onActiveSession: (listener: Listener) => void,
) {
  const call = (operation: string, payload: unknown): Promise<unknown> =>
    callCapability('agent', operation, payload);
  const getSession = async (sessionId: string): Promise<Session | undefined> =>
    ((await call('getSession', { sessionId })) as Session | null) ?? undefined;

  /** Repeats a change that names the revision of a session, until nobody else has changed it in between. */
  async function changeSession(
    operation: string,
    sessionId: string,
    describe: (session: Session) => object,
  ): Promise<unknown> {
    for (;;) {
      const session = await getSession(sessionId);
      if (!session) throw new Error('Session not found');
      const expectedRevision = session.revision;
      try {
        return await call(operation, { sessionId, expectedRevision, ...describe(session) });
      } catch (error) {
        if (!isConflict(error)) throw error;
      }
    }
  }

  /** Each reminder has a revision that rises, so that a late request never brings back an older text. */
  async function remind(sessionId: string, key: string, content: string | null): Promise<void> {
    const target = { session: { kind: 'agentDock', sessionId }, key };
    for (;;) {
      const known = await callCapability('reminders', 'get', target);
      const revision = ((known as { revision: number } | null)?.revision ?? 0) + 1;
      const operation = content === null ? 'remove' : 'set';
      try {
        await callCapability('reminders', operation, { ...target, revision, content });
        return;
      } catch (error) {
        if (!isConflict(error)) throw error;
      }
    }
  }

  async function* readEvents(
    responseId: string,
    { after, previews }: { after?: number; previews?: boolean } = {},
  ): AsyncGenerator<unknown, void> {
    const stream = await call('openResponseStream', {
      responseId,
      startingAfter: after,
      includePreview: previews,
    });
    try {
      for (;;) {
        const batch = await call('nextResponseStream', stream);
        const { events, done } = batch as { events: unknown[]; done: boolean };
        yield* events;
        if (done) return;
      }
    } finally {
      await call('closeResponseStream', stream).catch(() => {});
    }
  }

  return Object.freeze({
    createSession: (request: unknown) => call('createSession', request),
    sessions: Object.freeze({
      list: (query: object = {}) => call('listSessions', query),
      get: getSession,
      update: (sessionId: string, change: (state: unknown) => unknown) =>
        changeSession('updateSession', sessionId, ({ state }) => ({ state: change(state) })),
      delete: (sessionId: string) => changeSession('deleteSession', sessionId, () => ({})),
      remind,
    }),
    conversations: Object.freeze({
      list: (query: object = {}) => callCapability('sessions', 'list', query),
      update: (updates: unknown) => callCapability('sessions', 'update', { updates }),
      markRead: (receipt: unknown) => callCapability('sessions', 'markRead', receipt),
      summarize: (sessionId: string) => callCapability('sessions', 'summarize', { sessionId }),
      search: (query: unknown) => callCapability('sessions', 'search', query),
      recommendCleanup: (query: object = {}) =>
        callCapability('sessions', 'recommendCleanup', query),
    }),
    ask: (request: unknown) => call('createResponse', request),
    send: (request: unknown) => call('inputSession', request),
    events: readEvents,
    responses: Object.freeze({
      get: (responseId: string) => call('getResponse', { responseId }),
      list: (sessionId: string, query: object = {}) =>
        call('listResponses', { ...query, sessionId }),
    }),
    cancel: (responseId: string) =>
      call('cancelResponse', { responseId, clientRequestId: randomUUID() }),
    answer: (request: object) => call('respond', { clientResponseId: randomUUID(), ...request }),
    register: (agent: unknown) => call('register', agent),
    onActiveSession,
  });
}

/** Tests whether somebody else has changed something between the read and the write. */
export function isConflict(error: unknown): boolean {
  if (errorCode(error) !== 'HANDLER_FAILED') return false;
  const { details } = error as { details?: { capabilityError?: { code?: string } } };
  return details?.capabilityError?.code === 'REVISION_CONFLICT';
}
