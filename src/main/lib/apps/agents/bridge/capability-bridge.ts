import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { invalidRequest } from '../capability-requests.ts';
import type { AgentRegistrationOrigin } from '../../host/invocation-context.ts';
import { type AgentResponse, isTerminalStatus } from '../response-model.ts';
import type { AgentResponseContext } from '../responses/response-access.ts';
import type { AgentResponseService } from '../responses/response-service.ts';
import type { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';
import type { EventBatch } from './event-streams.ts';
import { RegisteredAgents, type RegistryDeps } from './registered-agents.ts';
import { trackOperation } from './track-operation.ts';
import { type LeaseDeps, revoked, type WorkerLease, WorkerLeases } from './worker-leases.ts';

export interface BridgeDeps extends LeaseDeps, RegistryDeps {
  readonly sessions: SessionCreationRepository;
  readonly responses: Pick<
    AgentResponseService,
    | 'create'
    | 'retrieve'
    | 'listAppSession'
    | 'input'
    | 'updateSentInput'
    | 'removeSentInput'
    | 'cancel'
    | 'respond'
    | 'stream'
    | 'findAppSession'
    | 'invalidateBinding'
  >;
  /** Gives a session the agent of the installed version, if another one has answered so far. */
  readonly updateSessionAgent: (
    caller: AgentRegistrationOrigin,
    appSessionId: string,
  ) => Promise<void>;
  /** Keeps the application from ending as idle meanwhile, because its responses would end with it. */
  readonly keepRunning: (work: () => Promise<void>) => void;
}

/** Gives the code of one application access to its agents, their sessions and responses, and to no others. */
export class AgentCapabilityBridge {
  readonly appId: string;
  readonly agents: RegisteredAgents;
  readonly workers: WorkerLeases;
  readonly #deps: BridgeDeps;
  /** The running responses for which the application is kept running. */
  readonly #awaited = new Set<string>();

  constructor(appId: string, runtimeInstanceId: string, deps: BridgeDeps) {
    this.appId = appId;
    this.#deps = deps;
    this.workers = new WorkerLeases(appId, runtimeInstanceId, deps);
    this.agents = new RegisteredAgents(appId, this.workers, deps);
  }

  /** Asks the agent of a session. A repeated request gets the same response. */
  createResponse(
    { sessionId, ...request }: Readonly<Record<string, unknown>>,
    caller: AgentRegistrationOrigin,
  ): Promise<AgentResponse> {
    return this.#track('response_create', caller, () =>
      this.#askSession(sessionId, caller, async (context) => {
        const response = await this.#deps.responses.create(context, request);
        this.awaitResponse(response, () => this.#deps.responses.stream(context, response.id, {}));
        return response;
      }),
    );
  }

  /** Sends guidance for the running response, or the next request. */
  inputSession(
    { sessionId, ...request }: Readonly<Record<string, unknown>>,
    caller: AgentRegistrationOrigin,
  ): Promise<object> {
    return this.#track('session_input', caller, () =>
      this.#askSession(sessionId, caller, (context) =>
        this.#deps.responses.input(context, request),
      ),
    );
  }

  /** Changes what `inputSession` has sent, as long as it waits. */
  updateInput(
    { sessionId, ...change }: Readonly<Record<string, unknown>>,
    caller: AgentRegistrationOrigin,
  ): Promise<object> {
    return this.#withSession(sessionId, caller, (context) =>
      this.#deps.responses.updateSentInput(context, change),
    );
  }

  /** Withdraws what `inputSession` has sent, as long as it waits. */
  removeInput(
    { sessionId, ...revision }: Readonly<Record<string, unknown>>,
    caller: AgentRegistrationOrigin,
  ): Promise<void> {
    return this.#withSession(sessionId, caller, (context) =>
      this.#deps.responses.removeSentInput(context, revision),
    );
  }

  listResponses(
    { sessionId, ...request }: Readonly<Record<string, unknown>>,
    caller: AgentRegistrationOrigin,
  ): Promise<object> {
    return this.#withSession(sessionId, caller, (context) =>
      this.#deps.responses.listAppSession(context, request),
    );
  }

  retrieveResponse(responseId: unknown, caller: AgentRegistrationOrigin): Promise<AgentResponse> {
    return this.#withResponse(responseId, caller, (context, id) =>
      this.#deps.responses.retrieve(context, id),
    );
  }

  cancelResponse(
    { responseId, ...request }: Readonly<Record<string, unknown>>,
    caller: AgentRegistrationOrigin,
  ): Promise<AgentResponse> {
    return this.#withResponse(responseId, caller, (context, id) =>
      this.#deps.responses.cancel(context, id, request),
    );
  }

  /** Answers a question of the agent. */
  respond(
    { responseId, ...answer }: Readonly<Record<string, unknown>>,
    caller: AgentRegistrationOrigin,
  ): Promise<AgentResponse> {
    return this.#withResponse(responseId, caller, (context, id) =>
      this.#deps.responses.respond(context, id, answer),
    );
  }

  /** Begins to read the events of a response after the given one. */
  openResponseStream(
    { responseId, startingAfter, includePreview }: Readonly<Record<string, unknown>>,
    caller: AgentRegistrationOrigin,
  ): Promise<{ readonly streamId: string }> {
    return this.#withResponse(responseId, caller, (context, id, { streams }) => {
      const options = {
        ...(startingAfter !== undefined && { startingAfter: startingAfter as number }),
        includePreview: includePreview === true,
      };
      return streams.open(context.appSessionId, (signal) =>
        this.#deps.responses.stream(context, id, { ...options, signal }),
      );
    });
  }

  /** Returns the next events, or none if the signal fires before there are any. */
  nextResponseStream(
    streamId: string,
    caller: AgentRegistrationOrigin,
    signal: AbortSignal,
  ): Promise<EventBatch> {
    return this.workers.operate(caller, 'CAPABILITY_REVOKED', ({ streams }) => {
      const appSessionId = streams.sessionOf(streamId);
      this.#deps.sessions.assertExisting({ appId: this.appId, appSessionId });
      return streams.next(streamId, signal);
    });
  }

  closeResponseStream(streamId: string, caller: AgentRegistrationOrigin): Promise<void> {
    return this.workers.operate(caller, 'CAPABILITY_REVOKED', ({ streams }) =>
      streams.close(streamId),
    );
  }

  /** Keeps the application running until the events of a response have ended. */
  awaitResponse(
    { id, status }: Pick<AgentResponse, 'id' | 'status'>,
    read: () => AsyncIterable<unknown>,
  ): void {
    if (isTerminalStatus(status) || this.#awaited.has(id)) return;
    this.#awaited.add(id);
    this.#deps.keepRunning(async () => {
      try {
        const events = read()[Symbol.asyncIterator]();
        while (!(await events.next()).done);
      } finally {
        this.#awaited.delete(id);
      }
    });
  }

  /** Returns on whose behalf the Main of the application works in a session. */
  resolveSessionContext(
    { appSessionId }: { readonly appSessionId: string },
    caller: AgentRegistrationOrigin,
  ): Promise<AgentResponseContext> {
    if (caller.runtimeOrigin.runtimeEntity.kind !== 'main') throw revoked('CAPABILITY_REVOKED');
    return this.workers.operate(caller, 'CAPABILITY_REVOKED', (lease) =>
      this.#createContext(lease, appSessionId),
    );
  }

  /** Updates the session's agent first, because an old one may need tools that the application no longer has. */
  async #askSession<Result>(
    sessionId: unknown,
    caller: AgentRegistrationOrigin,
    work: (context: AgentResponseContext) => Result | Promise<Result>,
  ): Promise<Result> {
    const appSessionId = readId(sessionId, 'sessionId');
    this.#deps.sessions.assertExisting({ appId: this.appId, appSessionId });
    await this.#deps.updateSessionAgent(caller, appSessionId);
    return this.#withSession(appSessionId, caller, work);
  }

  /** Runs the work while nobody can delete the session. */
  #withSession<Result>(
    sessionId: unknown,
    caller: AgentRegistrationOrigin,
    work: (context: AgentResponseContext, lease: WorkerLease) => Result | Promise<Result>,
  ): Promise<Result> {
    const appSessionId = readId(sessionId, 'sessionId');
    return this.workers.operate(caller, 'AGENT_HANDLE_REVOKED', (lease, assertActive) =>
      this.#deps.sessions.withExisting({ appId: this.appId, appSessionId }, () => {
        assertActive();
        return work(this.#createContext(lease, appSessionId), lease);
      }),
    );
  }

  /** Finds the session of a response. Cancelling and answering must not wait for a request to the same session. */
  #withResponse<Result>(
    value: unknown,
    caller: AgentRegistrationOrigin,
    work: (
      context: AgentResponseContext,
      responseId: string,
      lease: WorkerLease,
    ) => Result | Promise<Result>,
  ): Promise<Result> {
    const responseId = readId(value, 'responseId');
    return this.workers.operate(caller, 'AGENT_HANDLE_REVOKED', (lease) => {
      const appSessionId = this.#deps.responses.findAppSession(this.appId, responseId);
      if (appSessionId !== undefined) {
        return work(this.#createContext(lease, appSessionId), responseId, lease);
      }
      const message = 'Agent Response was not found';
      throw new AgentCapabilityError('RESPONSE_NOT_FOUND', message, { param: 'responseId' });
    });
  }

  #createContext({ binding }: WorkerLease, appSessionId: string): AgentResponseContext {
    const { appId } = this;
    const { agent } = this.#deps.sessions.requireSession({ appId, appSessionId });
    if (agent.source === 'host') return Object.freeze({ binding, agent, appSessionId });
    const { id: agentId, version: agentVersion, digest: agentDigest } = agent;
    const stored = this.#deps.definitions.resolve({ appId, agentId, agentVersion, agentDigest });
    if (!stored) throw revoked('AGENT_HANDLE_REVOKED');
    return Object.freeze({ binding, agent: { ...agent, scope: binding }, appSessionId });
  }

  #track<Result>(
    operation: 'response_create' | 'session_input',
    { worker }: AgentRegistrationOrigin,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const facts = { appId: this.appId, operation, workerRole: worker.role };
    return trackOperation(this.#deps.track, facts, work);
  }
}

function readId(value: unknown, param: string): string {
  if (typeof value === 'string' && value.trim() !== '') return value;
  throw invalidRequest(`${param} must be a non-empty string`, param);
}
