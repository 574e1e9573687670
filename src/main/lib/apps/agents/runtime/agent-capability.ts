import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { isDisplayText } from '#shared/apps/structure.ts';
import { createInstalledOwnerId } from '../../constants.ts';
import {
  createAgentRegistrationOrigin,
  readSessionWorkspace,
} from '../../host/invocation-context.ts';
import type { AppCapability } from '../../host/runtime-source.ts';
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

/** Lets the code of an application work with its agents. */
export function createAgentCapability(deps: Deps): AppCapability {
  const { runtime, sessions, forks, isCurrent, prepareDeletion, findConversation } = deps;
  return async (app, operation, payload, context) => {
    const { appId, installationId, operationId } = app;
    const { identity, signal, deadlineAt } = context;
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
    switch (operation) {
      case 'createSession': {
        const { agent, state = null, ...request } = readRequest(creationSchema, payload);
        const handle = agent && { agentHandleId: agent.handleId };
        return runtime.createSession({ ...request, state, ...handle }, caller, assertCurrent);
      }
      case 'listSessions':
        return sessions.list(appId, readRequest(listSchema, parameters));
      case 'getSession':
        return (
          sessions.retrieve({
            appId,
            appSessionId: readRequest(targetSchema, payload).sessionId,
          }) ?? null
        );
      case 'updateSession':
        return sessions.updateState({ appId, assertCurrent }, readRequest(updateSchema, payload));
      case 'deleteSession': {
        const { sessionId: appSessionId, expectedRevision } = readRequest(deletionSchema, payload);
        const session = { appId, appSessionId };
        const removeConversation = prepareDeletion(session);
        const request = { ...session, expectedRevision, deadlineAt, signal };
        return sessions.deleteSession(request, removeConversation);
      }
      case 'forkSession': {
        const { state, ...request } = readRequest(forkRequestSchema, payload);
        const { responseId, clientRequestId } = request;
        const source = runtime.resolveResponseSession(appId, responseId);
        return forks.fork(
          {
            ...request,
            state:
              state === undefined ? forks.state(appId, source.sessionId, clientRequestId) : state,
          },
          { appId, installationId, deadlineAt, signal, assertCurrent },
        );
      }
      case 'refreshSessionAgent': {
        const { sessionId: appSessionId } = readRequest(refreshSchema, payload);
        const target = { appId, appSessionId, installationId, operationId };
        return (await runtime.refreshAppSessionAgent(target)).session;
      }
      case 'getWorkspace':
        return readSessionWorkspace(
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
        );
      case 'prefillMessage': {
        const call = { assertCurrent, signal, deadlineAt };
        return deps.prefillMessage(app, readRequest(prefillSchema, payload), call);
      }
      case 'inputSession':
        return bridge.inputSession(parameters, caller);
      case 'updateInput':
        return bridge.updateInput(parameters, caller);
      case 'removeInput':
        return bridge.removeInput(parameters, caller);
      case 'register':
        return bridge.register(payload, caller);
      case 'getAgent':
        return (await bridge.getAgent(parameters, caller, signal)) ?? null;
      case 'listAgents':
        return bridge.listAgents(parameters, caller, signal);
      case 'createResponse':
        return bridge.createResponse(parameters, caller);
      case 'getResponse':
        return bridge.retrieveResponse(parameters.responseId, caller);
      case 'listResponses':
        return bridge.listResponses(parameters, caller);
      case 'cancelResponse':
        return bridge.cancelResponse(parameters, caller);
      case 'respond':
        return bridge.respond(parameters, caller);
      case 'openResponseStream':
        return bridge.openResponseStream(parameters, caller);
      case 'nextResponseStream': {
        const { streamId } = readRequest(streamSchema, payload);
        return bridge.nextResponseStream(streamId, caller, untilAnswerIsDue(context));
      }
      case 'closeResponseStream':
        return bridge.closeResponseStream(readRequest(streamSchema, payload).streamId, caller);
      default: {
        const message = `Unknown request: agent.${operation}`;
        throw new AgentCapabilityError('OPERATION_NOT_SUPPORTED', message);
      }
    }
  };
}
