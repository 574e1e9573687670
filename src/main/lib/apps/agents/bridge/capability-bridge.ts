import { randomUUID } from 'node:crypto';
import { AgentCapabilityError, type AgentCapabilityErrorCode } from '#shared/apps/errors.ts';
import { errorCode } from '#shared/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { WorkerIdentity } from '#platform/app-runtime/protocol.ts';
import { invalidRequest } from '../capability-requests.ts';
import type { AgentRegistrationOrigin } from '../../host/invocation-context.ts';
import {
  type AgentSpec,
  createAgentSpecDigest,
  normalizeAgentSpec,
} from '../definitions/agent-spec.ts';
import type { AssembledAgentDefinition } from '../definitions/assemble-spec.ts';
import type {
  AgentDefinition,
  AgentDefinitionRepository,
} from '../definitions/definition-repository.ts';
import { type AgentBinding, type AgentResponse, isTerminalStatus } from '../response-model.ts';
import type { AgentResponseContext } from '../responses/response-access.ts';
import type { AgentResponseService } from '../responses/response-service.ts';
import type { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';
import { type EventBatch, EventStreams } from './event-streams.ts';

const defaultAgentPage = 30;
const maxAgentPage = 100;

/** Names an agent that a worker has registered, as long as that worker runs. */
export interface AgentHandle {
  readonly handleId: string;
  readonly id: string;
  readonly version: string;
  readonly digest: string;
}

/** An agent as its application reads it back. The main agent answers in sessions that name no other. */
interface ListedAgent {
  readonly id?: string;
  readonly version?: string;
  readonly digest?: string;
  readonly title?: string;
  readonly role?: 'main' | 'custom';
  readonly definition: AgentSpec | null;
}

interface Operation {
  readonly operation: 'register' | 'response_create' | 'session_input';
  readonly result: 'success' | 'failure';
  readonly appId: string;
  readonly workerRole: string;
  readonly errorCode?: string;
}

export interface BridgeDeps {
  readonly definitions: AgentDefinitionRepository;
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
  /** Asks the application's code for its main agent. Returns undefined if it has none. */
  readonly resolveMainAgent: (
    signal?: AbortSignal,
  ) => Promise<AssembledAgentDefinition | undefined>;
  /** Gives a session the agent of the installed version, if another one has answered so far. */
  readonly updateSessionAgent: (
    caller: AgentRegistrationOrigin,
    appSessionId: string,
  ) => Promise<void>;
  /** Keeps the application from ending as idle meanwhile, because its responses would end with it. */
  readonly keepRunning: (work: () => Promise<void>) => void;
  readonly principal: AgentBinding['principal'];
  /** Returns a greater number with each call. */
  readonly nextGeneration: () => number;
  readonly track: (operation: Operation) => void;
}

/** What one run of a worker holds. It ends with the worker. */
interface Lease {
  readonly worker: WorkerIdentity;
  readonly binding: AgentResponseContext['binding'];
  readonly controller: AbortController;
  readonly operations: Set<Promise<unknown>>;
  readonly handles: Map<
    string,
    { readonly handle: AgentHandle; readonly definition: AssembledAgentDefinition }
  >;
  readonly streams: EventStreams;
}

type RevocationCode = Extract<
  AgentCapabilityErrorCode,
  'AGENT_HANDLE_REVOKED' | 'CAPABILITY_REVOKED'
>;

/** Gives the code of one application access to its agents, their sessions and responses, and to no others. */
export class AgentCapabilityBridge {
  readonly appId: string;
  readonly #runtimeInstanceId: string;
  readonly #deps: BridgeDeps;
  /** By the process instance of each worker, because generations begin again when an application restarts. */
  readonly #leases = new Map<string, Lease>();
  readonly #endedWorkers = new Set<string>();
  /** The running responses for which the application is kept running. */
  readonly #awaited = new Set<string>();
  #isDisposed = false;

  constructor(appId: string, runtimeInstanceId: string, deps: BridgeDeps) {
    this.appId = appId;
    this.#runtimeInstanceId = runtimeInstanceId;
    this.#deps = deps;
  }

  /** Registers an agent beside the main one. The same agent gets the same handle. */
  register(value: unknown, caller: AgentRegistrationOrigin): Promise<AgentHandle> {
    return this.#track('register', caller, () =>
      this.#operate(caller, 'CAPABILITY_REVOKED', (lease) => {
        const spec = normalizeAgentSpec(value);
        const digest = createAgentSpecDigest(spec);
        const known = [...lease.handles.values()].find(({ handle }) => handle.digest === digest);
        if (known) return known.handle;
        const { appId } = this;
        const { installationId, packageOperationId } = caller.runtimeOrigin;
        const definition = { appId, installationId, packageOperationId, spec, digest };
        const { definitions } = this.#deps;
        const isKnown = definitions.getCurrent({ ...definition, agentId: spec.id }) !== undefined;
        const { id, version } = spec;
        const result = definitions.mutate(definition, isKnown ? 'update' : 'create');
        // An agent may return to an earlier version, which is stored already.
        const accepted = { appId, agentId: id, agentVersion: version, agentDigest: digest };
        if (result === 'conflict' && !definitions.resolve(accepted)) {
          const message = 'Agent definition version has different content';
          throw new AgentCapabilityError('AGENT_REGISTRATION_CONFLICT', message);
        }
        const handle = Object.freeze({ handleId: randomUUID(), id, version, digest });
        const origin = { appId, installationId, operationId: packageOperationId };
        const assembled = { origin, spec, digest, agentHooks: [], hasContext: false };
        lease.handles.set(handle.handleId, { handle, definition: assembled });
        return handle;
      }),
    );
  }

  /** Returns the agent that a handle stands for. */
  requireRegistration(
    handleId: string,
    caller: AgentRegistrationOrigin,
  ): Promise<AssembledAgentDefinition> {
    return this.#operate(caller, 'AGENT_HANDLE_REVOKED', ({ handles }) => {
      const registration = handles.get(handleId);
      if (registration) return registration.definition;
      const message = 'the Agent handle is no longer valid for this runtime generation';
      throw new AgentCapabilityError('AGENT_HANDLE_REVOKED', message, { param: 'agent' });
    });
  }

  /** Returns an agent, by default the main one. */
  async getAgent(
    { id }: { readonly id?: unknown },
    caller: AgentRegistrationOrigin,
    signal?: AbortSignal,
  ): Promise<ListedAgent | undefined> {
    if (id !== undefined && !isFilled(id)) {
      throw invalidRequest('Agent id must be a non-empty string', 'id');
    }
    if (id === undefined) {
      const main = await this.previewMain(caller, signal);
      return main ? describeAgent(main, main) : { definition: null };
    }
    return this.#operate(caller, 'CAPABILITY_REVOKED', () => {
      const { definitions } = this.#deps;
      const origin = caller.runtimeOrigin;
      const agent = definitions.getCurrent({ ...origin, agentId: id });
      return agent && describeAgent(agent, definitions.resolveMain(origin));
    });
  }

  /** Returns the current version of each agent, by their ids. */
  async listAgents(
    { limit = defaultAgentPage, cursor }: { readonly limit?: unknown; readonly cursor?: unknown },
    caller: AgentRegistrationOrigin,
    signal?: AbortSignal,
  ): Promise<{
    readonly data: readonly ListedAgent[];
    readonly nextCursor: string | null;
    readonly hasMore: boolean;
  }> {
    if (!Number.isSafeInteger(limit) || Number(limit) < 1 || Number(limit) > maxAgentPage) {
      throw invalidRequest(`Agent list limit must be between 1 and ${maxAgentPage}`, 'limit');
    }
    if (cursor !== undefined && !isFilled(cursor)) {
      throw invalidRequest('Agent list cursor must be a non-empty string', 'cursor');
    }
    const main = await this.previewMain(caller, signal);
    const count = Number(limit);
    const { definitions } = this.#deps;
    const found = definitions.listCurrent(caller.runtimeOrigin, cursor ?? null, count + 1);
    const data = found.slice(0, count).map((agent) => describeAgent(agent, main));
    const hasMore = found.length > count;
    return { data, hasMore, nextCursor: hasMore ? (data.at(-1)?.id ?? null) : null };
  }

  /** Publishes the main agent as the application's code describes it now. */
  previewMain(
    caller: AgentRegistrationOrigin,
    signal?: AbortSignal,
  ): Promise<AgentDefinition | undefined> {
    return this.#operate(caller, 'CAPABILITY_REVOKED', async (_lease, assertActive) => {
      const { definitions, resolveMainAgent } = this.#deps;
      const main = await resolveMainAgent(signal);
      signal?.throwIfAborted();
      assertActive();
      if (!main) {
        definitions.clearMain(this.appId);
        return undefined;
      }
      const { spec, digest } = main;
      return definitions.publishMain({ ...caller.runtimeOrigin, spec, digest });
    });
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
    return this.#operate(caller, 'CAPABILITY_REVOKED', ({ streams }) => {
      const appSessionId = streams.sessionOf(streamId);
      this.#deps.sessions.assertExisting({ appId: this.appId, appSessionId });
      return streams.next(streamId, signal);
    });
  }

  closeResponseStream(streamId: string, caller: AgentRegistrationOrigin): Promise<void> {
    return this.#operate(caller, 'CAPABILITY_REVOKED', ({ streams }) => streams.close(streamId));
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

  /** Returns what a worker reads of responses. It ends with the worker. */
  streamsOf(worker: WorkerIdentity): EventStreams {
    return this.#openLease({ worker, runtimeOrigin: worker }, 'CAPABILITY_REVOKED').streams;
  }

  /** Returns on whose behalf the Main of the application works in a session. */
  resolveSessionContext(
    { appSessionId }: { readonly appSessionId: string },
    caller: AgentRegistrationOrigin,
  ): Promise<AgentResponseContext> {
    if (caller.runtimeOrigin.runtimeEntity.kind !== 'main') throw revoked('CAPABILITY_REVOKED');
    return this.#operate(caller, 'CAPABILITY_REVOKED', (lease) =>
      this.#createContext(lease, appSessionId),
    );
  }

  /** Throws `CAPABILITY_REVOKED` once the worker that the binding was made for has ended. */
  assertBindingUsable({ generation }: Pick<AgentBinding, 'generation'>): void {
    const isActive = [...this.#leases.values()].some(
      ({ binding }) => binding.generation === generation && !binding.signal?.aborted,
    );
    if (isActive) return;
    const message = 'Agent capability binding is no longer active';
    throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
  }

  /** Ends what a worker holds: its handles, the events that it reads, and the responses that run for it. */
  async invalidateWorker({ processInstanceId }: WorkerIdentity): Promise<void> {
    this.#endedWorkers.add(processInstanceId);
    const lease = this.#leases.get(processInstanceId);
    if (lease) await this.#release(lease);
  }

  /** Ends what all workers hold. After a failure it can be called again. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    await this.releaseAll();
  }

  async releaseAll(): Promise<void> {
    const releases = await Promise.allSettled(
      Array.from(this.#leases.values(), (lease) => this.#release(lease)),
    );
    const errors = releases.flatMap((one) => (one.status === 'rejected' ? [one.reason] : []));
    if (errors.length === 0) return;
    throw new AggregateError(errors, 'Agent capability leases could not be released');
  }

  async #release(lease: Lease): Promise<void> {
    lease.controller.abort(revoked('CAPABILITY_REVOKED'));
    lease.streams.dispose();
    await Promise.allSettled(lease.operations);
    lease.handles.clear();
    await this.#deps.responses.invalidateBinding(lease.binding);
    this.#leases.delete(lease.worker.processInstanceId);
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
    work: (context: AgentResponseContext, lease: Lease) => Result | Promise<Result>,
  ): Promise<Result> {
    const appSessionId = readId(sessionId, 'sessionId');
    return this.#operate(caller, 'AGENT_HANDLE_REVOKED', (lease, assertActive) =>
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
      lease: Lease,
    ) => Result | Promise<Result>,
  ): Promise<Result> {
    const responseId = readId(value, 'responseId');
    return this.#operate(caller, 'AGENT_HANDLE_REVOKED', (lease) => {
      const appSessionId = this.#deps.responses.findAppSession(this.appId, responseId);
      if (appSessionId !== undefined) {
        return work(this.#createContext(lease, appSessionId), responseId, lease);
      }
      const message = 'Agent Response was not found';
      throw new AgentCapabilityError('RESPONSE_NOT_FOUND', message, { param: 'responseId' });
    });
  }

  #createContext({ binding }: Lease, appSessionId: string): AgentResponseContext {
    const { appId } = this;
    const { agent } = this.#deps.sessions.requireSession({ appId, appSessionId });
    if (agent.source === 'host') return Object.freeze({ binding, agent, appSessionId });
    const { id: agentId, version: agentVersion, digest: agentDigest } = agent;
    const stored = this.#deps.definitions.resolve({ appId, agentId, agentVersion, agentDigest });
    if (!stored) throw revoked('AGENT_HANDLE_REVOKED');
    return Object.freeze({ binding, agent: { ...agent, scope: binding }, appSessionId });
  }

  /** Runs the work of a worker. Its result counts only if the worker still runs then. */
  async #operate<Result>(
    caller: AgentRegistrationOrigin,
    code: RevocationCode,
    work: (lease: Lease, assertActive: () => void) => Result | Promise<Result>,
  ): Promise<Result> {
    const lease = this.#openLease(caller, code);
    const { operations, controller } = lease;
    const assertActive = (): void => {
      if (controller.signal.aborted) throw revoked(code);
    };
    assertActive();
    const operation = (async () => work(lease, assertActive))();
    operations.add(operation);
    try {
      const result = await operation;
      assertActive();
      return result;
    } finally {
      operations.delete(operation);
    }
  }

  #openLease(
    {
      worker,
      runtimeOrigin,
    }: Pick<AgentRegistrationOrigin, 'worker'> & { readonly runtimeOrigin: AppScope },
    code: RevocationCode,
  ): Lease {
    if (runtimeOrigin.appId !== this.appId) {
      throw new Error('Agent capability caller does not match its runtime origin');
    }
    const known = this.#leases.get(worker.processInstanceId);
    if (known) return known;
    // A call may arrive after the news that its worker has ended.
    if (this.#isDisposed || this.#endedWorkers.has(worker.processInstanceId)) throw revoked(code);
    const controller = new AbortController();
    const lease: Lease = {
      worker,
      binding: Object.freeze({
        appId: this.appId,
        runtimeInstanceId: this.#runtimeInstanceId,
        generation: this.#deps.nextGeneration(),
        principal: this.#deps.principal,
        signal: controller.signal,
      }),
      controller,
      operations: new Set(),
      handles: new Map(),
      streams: new EventStreams(),
    };
    this.#leases.set(worker.processInstanceId, lease);
    return lease;
  }

  async #track<Result>(
    operation: Operation['operation'],
    { worker }: AgentRegistrationOrigin,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const { track } = this.#deps;
    const facts = { appId: this.appId, operation, workerRole: worker.role };
    try {
      const result = await work();
      track({ ...facts, result: 'success' });
      return result;
    } catch (error) {
      const code = errorCode(error);
      track({ ...facts, result: 'failure', ...(code !== undefined && { errorCode: code }) });
      throw error;
    }
  }
}

function describeAgent(
  { spec, digest }: Pick<AgentDefinition, 'spec' | 'digest'>,
  main: Pick<AgentDefinition, 'spec'> | undefined,
): ListedAgent {
  const { id, version, title } = spec;
  const role = id === main?.spec.id ? 'main' : 'custom';
  return { id, version, digest, ...(title !== undefined && { title }), role, definition: spec };
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

function readId(value: unknown, param: string): string {
  if (isFilled(value)) return value;
  throw invalidRequest(`${param} must be a non-empty string`, param);
}

function revoked(code: RevocationCode): AgentCapabilityError {
  return new AgentCapabilityError(code, 'The part of the application that asked has ended');
}
