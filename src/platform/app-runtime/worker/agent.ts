import { randomUUID } from 'node:crypto';
import { errorCode } from '#shared/errors.ts';

type Call = (capability: string, operation: string, payload: unknown) => Promise<unknown>;
type Listener = (value: unknown) => void;

interface Revised {
  readonly revision: number;
}

interface Session extends Revised {
  readonly id: string;
  readonly state: unknown;
}

/** Returns the half of the SDK that works with the application's agent. */
export function createAgentApi(
  callCapability: Call,
  {
    onActiveSession,
    onConversationChange,
  }: Readonly<Record<'onActiveSession' | 'onConversationChange', (listener: Listener) => void>>,
) {
  const call = (operation: string, payload: unknown): Promise<unknown> =>
    callCapability('agent', operation, payload);
  const getSession = async (sessionId: string): Promise<Session | undefined> =>
    ((await call('getSession', { sessionId })) as Session | null) ?? undefined;

  const requireSession = async (sessionId: string): Promise<Session> => {
    const session = await getSession(sessionId);
    if (session) return session;
    throw new Error('Session not found');
  };

  const schedule = (operation: string, payload: unknown): Promise<unknown> =>
    callCapability('scheduledTasks', operation, payload);
  const getTask = async (taskId: string): Promise<Revised> =>
    (await schedule('get', { taskId })) as Revised;
  const changeTask = (operation: string, taskId: string, change: object = {}): Promise<unknown> =>
    repeatChange(
      () => getTask(taskId),
      ({ revision }) => schedule(operation, { ...change, taskId, expectedRevision: revision }),
    );

  /** Each reminder has a revision that rises, so that a late request never brings back an older text. */
  async function remind(sessionId: string, key: string, content: string | null): Promise<void> {
    const target = { session: { kind: 'agentDock', sessionId }, key };
    const operation = content === null ? 'remove' : 'set';
    await repeatChange(
      async () => (await callCapability('reminders', 'get', target)) as Revised | null,
      (known) => {
        const revision = (known?.revision ?? 0) + 1;
        return callCapability('reminders', operation, { ...target, revision, content });
      },
    );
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

  const callSkills = (operation: string, payload: object = {}): Promise<unknown> =>
    callCapability('skills', operation, payload);

  return Object.freeze({
    skills: Object.freeze({
      list: () => callSkills('list'),
      get: async (skillId: string) => (await callSkills('get', { skillId })) ?? undefined,
      save: (files: Readonly<Record<string, string>>) => callSkills('save', { files }),
      delete: (skillId: string) => callSkills('delete', { skillId }),
    }),
    createSession: (request: unknown) => call('createSession', request),
    sessions: Object.freeze({
      list: (query: object = {}) => call('listSessions', query),
      get: getSession,
      update: (sessionId: string, change: (state: unknown) => unknown) =>
        repeatChange(
          () => requireSession(sessionId),
          ({ state, revision: expectedRevision }) =>
            call('updateSession', { sessionId, expectedRevision, state: change(state) }),
        ),
      delete: (sessionId: string) =>
        repeatChange(
          () => requireSession(sessionId),
          ({ revision: expectedRevision }) =>
            call('deleteSession', { sessionId, expectedRevision }),
        ),
      fork: (request: unknown) => call('forkSession', request),
      refreshAgent: (sessionId: string) =>
        repeatChange(
          () => requireSession(sessionId),
          ({ revision: expectedRevision }) =>
            call('refreshSessionAgent', { sessionId, expectedRevision }),
        ),
      getWorkspace: (sessionId: string) => call('getWorkspace', { sessionId }),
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
      prefill: (sessionId: string, text: string) => call('prefillMessage', { sessionId, text }),
      onChange: onConversationChange,
    }),
    content: Object.freeze({
      list: (query: object = {}) => callCapability('content', 'list', query),
      save: (content: unknown) => callCapability('content', 'save', content),
      remove: (id: string) => callCapability('content', 'remove', { id }),
      attach: (sessionId: string, ids: readonly string[]) =>
        callCapability('content', 'updateBindings', { sessionId, bind: ids, unbind: [] }),
      detach: (sessionId: string, ids: readonly string[]) =>
        callCapability('content', 'updateBindings', { sessionId, bind: [], unbind: ids }),
    }),
    schedules: Object.freeze({
      create: ({ input, ...task }: { input: string }) =>
        schedule('create', { ...task, execution: toExecution(input) }),
      list: (query: object = {}) => schedule('list', query),
      get: getTask,
      update: (taskId: string, { input, ...change }: { input?: string }) =>
        changeTask('update', taskId, {
          ...change,
          ...(input !== undefined && { execution: toExecution(input) }),
        }),
      setEnabled: (taskId: string, enabled: boolean) =>
        changeTask('setEnabled', taskId, { enabled }),
      delete: (taskId: string) => changeTask('delete', taskId),
      runNow: (taskId: string) => schedule('runNow', { taskId }),
      runs: (taskId: string, query: object = {}) => schedule('runs', { ...query, taskId }),
      getRun: (taskId: string, runId: string) => schedule('getRun', { taskId, runId }),
    }),
    ask: (request: unknown) => call('createResponse', request),
    send: (request: unknown) => call('inputSession', request),
    inputs: Object.freeze({
      update: (request: unknown) => call('updateInput', request),
      remove: (request: unknown) => call('removeInput', request),
    }),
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

function toExecution(input: string): object {
  return { kind: 'appAgent', input };
}

/** Repeats a change that names a revision, until nobody else has changed the same thing in between. */
async function repeatChange<Known>(
  read: () => Promise<Known>,
  change: (known: Known) => Promise<unknown>,
): Promise<unknown> {
  for (;;) {
    const known = await read();
    try {
      return await change(known);
    } catch (error) {
      if (!isConflict(error)) throw error;
    }
  }
}

/** Tests whether somebody else has changed something between the read and the write. */
export function isConflict(error: unknown): boolean {
  if (errorCode(error) !== 'HANDLER_FAILED') return false;
  const { details } = error as { details?: { capabilityError?: { code?: string } } };
  return details?.capabilityError?.code === 'REVISION_CONFLICT';
}
