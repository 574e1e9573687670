import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { isRecord } from '#shared/json.ts';
import { readSessionWorkspace } from '../../../host/invocation-context.ts';
import type { AppCapability } from '../../../host/runtime-source.ts';
import type { AgentCapabilityBridge } from '../../bridge/capability-bridge.ts';
import type { WorkerLeases } from '../../bridge/worker-leases.ts';
import { readRequest, untilAnswerIsDue } from '../../capability-requests.ts';
import type { AppTaskForks } from '../../forks/task-forks.ts';
import { forkRequestSchema } from '../../forks/response-forks.ts';
import { readAnswer } from '../../responses/answers.ts';
import {
  normalizeAgentResponseInput,
  readClientRequestId,
  readCreateRequest,
  readInputRequest,
  readListRequest,
} from '../../responses/response-requests.ts';
import type { AppCaller } from './app-caller.ts';
import type { NativeDeskTurnService } from './task-turns.ts';
import type { TaskSessionRequest } from './task-creation.ts';
import type { NativeDeskSessionRepository, TaskSession } from './task-sessions.ts';

const maxTitleLength = 200;
/** Tells the streams of tasks from those of the application's own agent. */
const streamPrefix = 'desk:';

const creationSchema = z.strictObject({
  kind: z.literal('desk'),
  clientRequestId: z.string(),
  state: z.unknown().default(null),
  title: z.string().trim().min(1).max(maxTitleLength).optional(),
  contributionId: z.string().trim().min(1).optional(),
  viewId: z.string().trim().min(1).optional(),
});
const listSchema = z.object({
  limit: z.number().optional(),
  startingAfter: z.string().optional(),
});
const inputRevisionSchema = z.strictObject({
  sessionId: z.string(),
  inputId: z.string(),
  expectedRevision: z.int().min(1),
});
const streamSchema = z.object({
  startingAfter: z.number().optional(),
  includePreview: z.boolean().optional(),
});

interface Deps {
  readonly sessions: NativeDeskSessionRepository;
  readonly turns: NativeDeskTurnService;
  /** Creates a session. A repeated request gets the same one. */
  readonly createSession: (caller: AppCaller, request: TaskSessionRequest) => Promise<TaskSession>;
  /** Has the application's own agent answer in a task. */
  readonly refreshAgent: (
    caller: AppCaller,
    revision: { readonly sessionId: string; readonly expectedRevision: number },
  ) => Promise<TaskSession>;
  readonly forks: Pick<AppTaskForks, 'forkFromResponse'>;
  /** Returns what the workers of an application hold. */
  readonly getBridge: (appId: string) => Pick<AgentCapabilityBridge, 'awaitResponse'> & {
    readonly workers: Pick<WorkerLeases, 'streamsOf'>;
  };
  readonly isCurrent: (app: Parameters<AppCapability>[0]) => boolean;
}

type Payload = Readonly<Record<string, unknown>>;
type Operation = (
  caller: AppCaller,
  parameters: Payload,
  context: Parameters<AppCapability>[3],
) => unknown;
type Operations = Readonly<Record<string, Operation>>;

/**
 * Serves the capability "agent" for the conversations that an application opens among the user's tasks. Everything else
 * goes to `next`, which serves those with the application's own agent.
 */
export function serveTaskSessions(deps: Deps, next: AppCapability): AppCapability {
  const { sessions, turns, createSession, isCurrent } = deps;
  const bySession = createSessionOperations(deps);
  const byResponse = createResponseOperations(deps);
  const byStream = createStreamOperations(deps);

  /** Returns undefined for what the application does with its own agent. */
  function findOperation(
    operation: string,
    { kind, sessionId, responseId, streamId }: Payload,
    caller: AppCaller,
  ): Operation | undefined {
    if (kind === 'desk' && operation === 'createSession') {
      return (_caller, parameters) => {
        const request = readRequest(creationSchema, parameters);
        const clientRequestId = readClientRequestId(request.clientRequestId);
        const { contributionId = caller.appId } = request;
        const creation = { ...request, clientRequestId, contributionId };
        return createSession(caller, creation);
      };
    }
    if (kind === 'desk' && operation === 'listSessions') {
      return (_caller, parameters) => sessions.list(caller, readRequest(listSchema, parameters));
    }
    if (typeof responseId === 'string' && turns.findSessionId(caller.appId, responseId)) {
      return byResponse[operation];
    }
    if (String(streamId).startsWith(streamPrefix)) return byStream[operation];
    const isTask = typeof sessionId === 'string' && sessions.retrieve(caller, sessionId) !== null;
    return isTask ? bySession[operation] : undefined;
  }

  return (app, operation, payload, context) => {
    const parameters = isRecord(payload) ? payload : {};
    const { appId, installationId } = app;
    const assertCurrent = (): void => {
      if (isCurrent(app)) return;
      throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application has changed');
    };
    const caller = { appId, installationId, assertCurrent };
    const serve = findOperation(operation, parameters, caller);
    if (!serve) return next(app, operation, payload, context);
    context.signal.throwIfAborted();
    assertCurrent();
    return serve(caller, parameters, context);
  };
}

/** What an application does with a task as a whole, and what it sends there. */
function createSessionOperations({ sessions, turns, refreshAgent, getBridge }: Deps): Operations {
  return {
    getSession: (caller, { sessionId }) => sessions.retrieve(caller, String(sessionId))!.session,
    updateSession: (caller, { sessionId, expectedRevision, state }) =>
      sessions.updateState(caller, { ...toRevision(sessionId, expectedRevision), state }),
    deleteSession: (caller, { sessionId, expectedRevision }) =>
      sessions.delete(caller, toRevision(sessionId, expectedRevision), caller.assertCurrent),
    refreshSessionAgent: (caller, { sessionId, expectedRevision }) =>
      refreshAgent(caller, toRevision(sessionId, expectedRevision)),
    getWorkspace: (caller, input) =>
      readSessionWorkspace(input, caller, {
        async withSession(sessionId, { assertCurrent }, work) {
          assertCurrent();
          const { target } = sessions.retrieve(caller, sessionId) ?? {};
          return target ? work(target.subChatId) : null;
        },
      }),
    async createResponse(caller, { sessionId, ...request }) {
      const asked = readCreateRequest(request);
      const sent = { ...asked, sessionId: String(sessionId), mode: 'followup' } as const;
      const { response } = await turns.inputs.submit(caller, sent);
      if (response) {
        getBridge(caller.appId).awaitResponse(response, () => turns.stream(caller, response.id));
      }
      return response;
    },
    async inputSession(caller, { sessionId, ...request }) {
      const sent = { ...readInputRequest(request), sessionId: String(sessionId) };
      return (await turns.inputs.submit(caller, sent)).input;
    },
    updateInput: (caller, { input, ...revision }) =>
      turns.inputs.updateInput(caller, {
        ...readRequest(inputRevisionSchema, revision),
        input: normalizeAgentResponseInput(input),
      }),
    removeInput: (caller, revision) =>
      turns.inputs.removeInput(caller, readRequest(inputRevisionSchema, revision)),
    listResponses(caller, { sessionId, ...request }) {
      const page = { order: 'desc', ...readListRequest(request) } as const;
      const { data, hasMore } = turns.list(caller, String(sessionId), page);
      return { data, hasMore, ...(hasMore && { nextCursor: data.at(-1)?.id }) };
    },
  };
}

function createResponseOperations({ turns, forks, getBridge }: Deps): Operations {
  return {
    getResponse: (caller, { responseId }) => turns.retrieve(caller, String(responseId)),
    forkSession: (caller, request) =>
      forks.forkFromResponse(caller, readRequest(forkRequestSchema, request)),
    cancelResponse: (caller, { responseId }) => turns.cancel(caller, String(responseId)),
    respond: (caller, { responseId, clientResponseId, interactionId, response }) =>
      turns.respond(caller, String(responseId), {
        clientResponseId: readClientRequestId(clientResponseId, 'clientResponseId'),
        interactionId: readClientRequestId(interactionId, 'interactionId'),
        response: readAnswer(response),
      }),
    openResponseStream(caller, parameters, { identity }) {
      const responseId = String(parameters.responseId);
      const options = readRequest(streamSchema, parameters);
      const { streamId } = getBridge(caller.appId)
        .workers.streamsOf(identity)
        .open(responseId, (signal) => turns.stream(caller, responseId, { ...options, signal }));
      return { streamId: streamPrefix + streamId };
    },
  };
}

function createStreamOperations({ getBridge }: Deps): Operations {
  return {
    nextResponseStream({ appId }, { streamId }, context) {
      const streams = getBridge(appId).workers.streamsOf(context.identity);
      return streams.next(withoutPrefix(streamId), untilAnswerIsDue(context));
    },
    closeResponseStream({ appId }, { streamId }, { identity }) {
      getBridge(appId).workers.streamsOf(identity).close(withoutPrefix(streamId));
    },
  };
}

function withoutPrefix(streamId: unknown): string {
  return String(streamId).slice(streamPrefix.length);
}

function toRevision(sessionId: unknown, expectedRevision: unknown) {
  return { sessionId: String(sessionId), expectedRevision: Number(expectedRevision) };
}
