import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { AgentExecutionTarget } from '../owner/agent-run.ts';
import type { RequestLimit } from '../request-limit.ts';
import {
  type AgentAcceptanceSnapshot,
  type AgentInputItem,
  type AgentResponse,
  type AgentResponseScope,
  createAgentResponseOptionsFingerprint,
  createAgentResponseRequestDigest,
} from '../response-model.ts';
import type { CreateRequest } from './response-requests.ts';
import type { ResponseAdmissionRepository } from './response-store.ts';
import type { AgentSessionKey } from './session-queue.ts';

/** Finds or creates the conversation in which the agent of a session works. */
export type EnsureConversation = (
  session: AgentSessionKey & { readonly agent: AgentAcceptanceSnapshot },
) => Promise<AgentExecutionTarget>;

interface Deps {
  readonly store: Pick<ResponseAdmissionRepository, 'create' | 'retrieveAcceptedAdmission'>;
  readonly ensureConversation: EnsureConversation;
  /** Returns how many responses of an application wait for their turn. */
  readonly countWaiting: (appId: string) => number;
  readonly nextTime: () => string;
  readonly limit: RequestLimit;
}

/** Tells whether two requests are the same. */
interface RequestIdentity {
  readonly requestDigest: string;
  readonly optionsFingerprint: string;
}

interface CreateFlight extends RequestIdentity {
  readonly promise: Promise<AgentResponse>;
}

interface AcceptOptions {
  /** Throws once the response is no longer wanted. */
  readonly assertUsable: () => void;
  /** Runs in the transaction that stores the response. */
  readonly onStore?: (responseId: string) => void;
  /** Called as soon as the response is stored. It then waits for its turn. */
  readonly onStored: (responseId: string) => void;
}

/** The requests of an application that wait are held in memory. */
const maxWaitingPerApp = 100;

/** Turns requests into responses. A request that is repeated gets the response of the first one. */
export class RequestAdmission {
  readonly #deps: Deps;
  readonly #flights = new Map<string, CreateFlight>();
  readonly #conversations = new SingleFlight<string, AgentExecutionTarget>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Accepts a request, or returns the response that was accepted under the same client request id. */
  async create(
    scope: AgentResponseScope,
    request: CreateRequest,
    options: AcceptOptions,
  ): Promise<AgentResponse> {
    const identity = identify(scope.agent, request);
    const accepted = this.#find(scope, request, identity);
    if (accepted) return accepted;
    const key = flightKey(scope, request);
    // No wait may come before this, or a repetition at the same moment would start a second response.
    const promise = this.#accept(scope, request, identity, options);
    const flight = { ...identity, promise };
    this.#flights.set(key, flight);
    try {
      return await promise;
    } finally {
      if (this.#flights.get(key) === flight) this.#flights.delete(key);
    }
  }

  /** Returns what was accepted under the client request id, or is just being accepted. */
  #find(
    scope: AgentResponseScope,
    request: CreateRequest,
    identity: RequestIdentity,
  ): AgentResponse | Promise<AgentResponse> | undefined {
    const { store } = this.#deps;
    const known = store.retrieveAcceptedAdmission(scope.appId, admissionKey(scope, request));
    const flight = this.#flights.get(flightKey(scope, request));
    const accepted = known ?? flight;
    if (!accepted) return undefined;
    // An update of the application may have changed the session's agent since the first request.
    const { requestDigest, optionsFingerprint } =
      known && !isDeepStrictEqual(known.response.agent, scope.agent)
        ? identify(known.response.agent, request)
        : identity;
    const isSame =
      accepted.requestDigest === requestDigest &&
      accepted.optionsFingerprint === optionsFingerprint;
    if (isSame) return known?.response ?? flight?.promise;
    const message = 'clientRequestId was already used with a different request';
    throw new AgentCapabilityError('IDEMPOTENCY_CONFLICT', message, { param: 'clientRequestId' });
  }

  /** Accepts a request that is certainly new. */
  accept(
    scope: AgentResponseScope,
    request: CreateRequest,
    options: AcceptOptions,
  ): Promise<AgentResponse> {
    return this.#accept(scope, request, identify(scope.agent, request), options);
  }

  async #accept(
    scope: AgentResponseScope,
    request: CreateRequest,
    { requestDigest }: RequestIdentity,
    { assertUsable, onStore, onStored }: AcceptOptions,
  ): Promise<AgentResponse> {
    const { store, ensureConversation, limit } = this.#deps;
    const { clientRequestId: _clientRequestId, input, ...options } = request;
    const session = JSON.stringify([scope.appId, scope.appSessionId]);
    this.#assertRoom(scope.appId);
    limit.count(scope.appId);
    const target = await this.#conversations.run(session, () => ensureConversation(scope));
    assertUsable();
    this.#assertRoom(scope.appId);
    const response: AgentResponse = {
      ...this.#describe(scope, { id: randomUUID(), input }),
      ...options,
      contentRefs: options.contentRefs && [...options.contentRefs],
    };
    if (!response.contentRefs) delete response.contentRefs;
    const admission = { idempotencyKey: admissionKey(scope, request), requestDigest };
    store.create({ scope, target, response, admission }, () => onStore?.(response.id));
    onStored(response.id);
    return response;
  }

  /** Stores the response to a turn that the user has started, which runs already. */
  acceptTurn(
    scope: AgentResponseScope,
    { chatId, subChatId, hostTurnId: id, startedAt }: RunningTurn,
    { cwd, input }: { readonly cwd: string; readonly input: readonly AgentInputItem[] },
  ): void {
    const response: AgentResponse = {
      ...this.#describe(scope, { id, input }),
      status: 'in_progress',
      startedAt: startedAt.toISOString(),
    };
    this.#deps.store.create({ scope, target: { chatId, subChatId, cwd }, response });
  }

  /** Returns a response as it is before anything has happened to it. */
  #describe(
    { appSessionId, agent }: AgentResponseScope,
    { id, input }: { readonly id: string; readonly input: readonly AgentInputItem[] },
  ): AgentResponse {
    return {
      id,
      sessionId: appSessionId,
      agent,
      status: 'queued',
      createdAt: this.#deps.nextTime(),
      input: [...input],
      output: [],
      latestSequenceNumber: 1,
    };
  }

  #assertRoom(appId: string): void {
    if (this.#deps.countWaiting(appId) < maxWaitingPerApp) return;
    const message = `No more than ${maxWaitingPerApp} requests can wait for an answer`;
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
  }
}

/** A session outlives the version of its agent, and so do the ids of its requests. */
function admissionKey(
  { appSessionId }: AgentSessionKey,
  { clientRequestId }: Pick<CreateRequest, 'clientRequestId'>,
): string {
  return `${appSessionId}\0${clientRequestId}`;
}

function flightKey(scope: AgentSessionKey, request: CreateRequest): string {
  return `${scope.appId}\0${admissionKey(scope, request)}`;
}

function identify(agent: AgentAcceptanceSnapshot, request: CreateRequest): RequestIdentity {
  const { input, context, contentRefs } = request;
  return {
    requestDigest: createAgentResponseRequestDigest(agent, input, context, contentRefs),
    optionsFingerprint: createAgentResponseOptionsFingerprint(context, contentRefs),
  };
}
