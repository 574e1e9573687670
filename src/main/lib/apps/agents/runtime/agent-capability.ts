import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { isDisplayText } from '#shared/apps/structure.ts';
import { createInstalledOwnerId } from '../../constants.ts';
import {
  type AgentRegistrationOrigin,
  createAgentRegistrationOrigin,
  readSessionWorkspace,
} from '../../host/invocation-context.ts';
import type { AppCapability } from '../../host/runtime-source.ts';
import type { AgentCapabilityBridge } from '../bridge/capability-bridge.ts';
import { readRequest, untilAnswerIsDue } from '../capability-requests.ts';
import { forkRequestSchema, type ResponseForkService } from '../forks/response-forks.ts';
import type { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';
import type { AgentCapabilityRuntime } from './agent-capability-runtime.ts';

const maxTitleLength = 200;

const requestId = z
  .string()
  .max(256)
  .refine((text) => text.trim() !== '');
const title = z.string().refine((text) => isDisplayText(text, maxTitleLength));
const sessionId = z.string().min(1);
const revision = z.int().min(1);

const creationSchema = z.strictObject({
  clientRequestId: requestId,
  state: z.unknown().optional(),
  title: title.optional(),
  agent: z.object({ handleId: z.string().min(1) }).optional(),
});
const targetSchema = z.strictObject({ sessionId });
const updateSchema = z.strictObject({ sessionId, expectedRevision: revision, state: z.unknown() });
const deletionSchema = z.strictObject({ sessionId, expectedRevision: revision });
const prefillSchema = z.strictObject({ sessionId, text: z.string().min(1).max(20_000) });
const refreshSchema = z.object({ sessionId });
const listSchema = z.strictObject({
  limit: z.number().optional(),
  startingAfter: z.string().optional(),
});
const streamSchema = z.strictObject({ streamId: z.string().min(1) });
const parametersSchema = z.record(z.string(), z.unknown());

interface SessionTarget {
  readonly appId: string;
  readonly appSessionId: string;
}

interface Deps {
  readonly runtime: AgentCapabilityRuntime;
  readonly sessions: SessionCreationRepository;
  readonly forks: Pick<ResponseForkService, 'fork' | 'state'>;
  readonly isCurrent: (app: Parameters<AppCapability>[0]) => boolean;
  /**
   * Throws `SESSION_BUSY` if the session's agent is working, also for the user. Returns what removes its conversation.
   */
  readonly prepareDeletion: (session: SessionTarget) => () => Promise<void>;
  /** Adds a text to the message that the user is writing in a session. */
  readonly prefillMessage: (
    app: AppScope,
    request: z.infer<typeof prefillSchema>,
    call: {
      readonly assertCurrent: () => void;
      readonly signal: AbortSignal;
      readonly deadlineAt: number;
    },
  ) => Promise<void>;
  /** Returns the conversation of a session, or undefined until the agent was asked something. */
  readonly findConversation: (session: SessionTarget) => { readonly subChatId: string } | undefined;
}

/** A request of application code. */
interface AgentCall {
  readonly app: Parameters<AppCapability>[0];
  readonly caller: AgentRegistrationOrigin;
  readonly payload: unknown;
  readonly parameters: Readonly<Record<string, unknown>>;
  readonly context: Parameters<AppCapability>[3];
  /** What the workers of the application hold. */
  readonly bridge: AgentCapabilityBridge;
  readonly assertCurrent: () => void;
}

type Operations = Readonly<Record<string, (call: AgentCall) => unknown>>;

/** Lets the code of an application work with its agents. */
export function createAgentCapability(deps: Deps): AppCapability {
  const { runtime, isCurrent } = deps;
  const operations = new Map(
    Object.entries({ ...createSessionOperations(deps), ...agentOperations, ...responseOperations }),
  );
  return async (app, operation, payload, context) => {
    const { appId, operationId } = app;
    const { identity, signal } = context;
    const assertCurrent = (): void => {
      signal.throwIfAborted();
      if (isCurrent(app)) return;
      throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application has changed');
    };
    const environment = identity.role === 'service' ? 'service' : 'main';
    const caller = createAgentRegistrationOrigin(
      { ...context, environment, assertCurrent },
      operationId,
    );
    const bridge = runtime.getOrCreateBridge({ ownerId: createInstalledOwnerId(appId), appId });
    const parameters = readRequest(parametersSchema, payload ?? {});
    const serve = operations.get(operation);
    if (serve) return serve({ app, caller, payload, parameters, context, bridge, assertCurrent });
    const message = `Unknown request: agent.${operation}`;
    throw new AgentCapabilityError('OPERATION_NOT_SUPPORTED', message);
  };
}

function createSessionOperations(deps: Deps): Operations {
  const { runtime, sessions, forks, prepareDeletion, findConversation } = deps;
  return {
    createSession({ payload, caller, assertCurrent }) {
      const { agent, state = null, ...request } = readRequest(creationSchema, payload);
      const handle = agent && { agentHandleId: agent.handleId };
      return runtime.createSession({ ...request, state, ...handle }, caller, assertCurrent);
    },
    listSessions: ({ app, parameters }) =>
      sessions.list(app.appId, readRequest(listSchema, parameters)),
    getSession({ app, payload }) {
      const { sessionId: appSessionId } = readRequest(targetSchema, payload);
      return sessions.retrieve({ appId: app.appId, appSessionId }) ?? null;
    },
    updateSession: ({ app, payload, assertCurrent }) =>
      sessions.updateState({ appId: app.appId, assertCurrent }, readRequest(updateSchema, payload)),
    deleteSession({ app, payload, context }) {
      const { sessionId: appSessionId, expectedRevision } = readRequest(deletionSchema, payload);
      const session = { appId: app.appId, appSessionId };
      const removeConversation = prepareDeletion(session);
      const { deadlineAt, signal } = context;
      const request = { ...session, expectedRevision, deadlineAt, signal };
      return sessions.deleteSession(request, removeConversation);
    },
    forkSession({ app, payload, context, assertCurrent }) {
      const { appId, installationId } = app;
      const { state, ...request } = readRequest(forkRequestSchema, payload);
      const { responseId, clientRequestId } = request;
      const source = runtime.resolveResponseSession(appId, responseId);
      const initial =
        state === undefined ? forks.state(appId, source.sessionId, clientRequestId) : state;
      const { deadlineAt, signal } = context;
      const by = { appId, installationId, deadlineAt, signal, assertCurrent };
      return forks.fork({ ...request, state: initial }, by);
    },
    async refreshSessionAgent({ app, payload }) {
      const { appId, installationId, operationId } = app;
      const { sessionId: appSessionId } = readRequest(refreshSchema, payload);
      const target = { appId, appSessionId, installationId, operationId };
      return (await runtime.refreshAppSessionAgent(target)).session;
    },
    getWorkspace: ({ app: { appId }, payload, assertCurrent }) =>
      readSessionWorkspace(
        payload,
        { assertCurrent },
        {
          withSession: (appSessionId, _context, work) =>
            sessions.withExisting({ appId, appSessionId }, () => {
              assertCurrent();
              const conversation = findConversation({ appId, appSessionId });
              return conversation ? work(conversation.subChatId) : null;
            }),
        },
      ),
    prefillMessage({ app, payload, context, assertCurrent }) {
      const { signal, deadlineAt } = context;
      const call = { assertCurrent, signal, deadlineAt };
      return deps.prefillMessage(app, readRequest(prefillSchema, payload), call);
    },
  };
}

const agentOperations: Operations = {
  register: ({ bridge, payload, caller }) => bridge.agents.register(payload, caller),
  getAgent: async ({ bridge, parameters, caller, context }) =>
    (await bridge.agents.get(parameters, caller, context.signal)) ?? null,
  listAgents: ({ bridge, parameters, caller, context }) =>
    bridge.agents.list(parameters, caller, context.signal),
};

const responseOperations: Operations = {
  inputSession: ({ bridge, parameters, caller }) => bridge.inputSession(parameters, caller),
  updateInput: ({ bridge, parameters, caller }) => bridge.updateInput(parameters, caller),
  removeInput: ({ bridge, parameters, caller }) => bridge.removeInput(parameters, caller),
  createResponse: ({ bridge, parameters, caller }) => bridge.createResponse(parameters, caller),
  getResponse: ({ bridge, parameters, caller }) =>
    bridge.retrieveResponse(parameters.responseId, caller),
  listResponses: ({ bridge, parameters, caller }) => bridge.listResponses(parameters, caller),
  cancelResponse: ({ bridge, parameters, caller }) => bridge.cancelResponse(parameters, caller),
  respond: ({ bridge, parameters, caller }) => bridge.respond(parameters, caller),
  openResponseStream: ({ bridge, parameters, caller }) =>
    bridge.openResponseStream(parameters, caller),
  nextResponseStream({ bridge, payload, caller, context }) {
    const { streamId } = readRequest(streamSchema, payload);
    return bridge.nextResponseStream(streamId, caller, untilAnswerIsDue(context));
  },
  closeResponseStream: ({ bridge, payload, caller }) =>
    bridge.closeResponseStream(readRequest(streamSchema, payload).streamId, caller),
};
