import { runWithChatIdentityScope, waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { isJsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  AcpDispatcher,
  ActivateSessionRequest,
  ArchiveSessionRequest,
  ArtifactDescription,
  ArtifactHost,
  ChangeOperationControlRequest,
  CreateProjectRequest,
  CreateSessionRequest,
  DispatchAcpRequest,
  ExecutionContext,
  ExecutionContextProvider,
  GetTurnRequest,
  InspectArtifactRequest,
  ListSessionEventsRequest,
  ListSessionsRequest,
  ListTurnsRequest,
  OperationControlProvider,
  ProjectArchiveReceipt,
  ProjectHost,
  ProjectReceipt,
  ProjectRequest,
  RequestContext,
  SessionActivation,
  SessionControl,
  SessionEventIdentity,
  SessionEventPage,
  SessionEventPublication,
  SessionHost,
  SessionOutput,
  SessionOutputProvider,
  SessionPage,
  SessionRequest,
  SessionResult,
  SdkTurn,
  TurnPage,
  TurnProvider,
  UpdateProjectRequest,
  UpdateSessionRequest,
  UploadArtifactRequest,
} from './api.ts';
import {
  assertPaString,
  assertPermissionResponseById,
  assertProjectMembershipUpdate,
  assertProjectRequest,
  assertRelativeWorkspacePath,
  assertRuntimeContext,
  assertSessionExtraData,
  assertText,
  assertUnsigned,
  assertUpdateMask,
  normalizeSessionTurnMeta,
} from './checks.ts';
import {
  DesktopSessionSdkError,
  invalidReceipt,
  invalidRequest,
  runtimeNotReady,
  toSessionSdkError,
} from './errors.ts';
import type { SessionEventStore } from './event-store.ts';
import type { IdempotencyManager } from './idempotency.ts';
import type { OutboundEventHub } from './outbound-event-hub.ts';
import {
  assertControlReceipt,
  assertOutputReceipt,
  assertProjectReceipt,
  assertSessionRecord,
  assertTurnPage,
  assertTurnReceipt,
  boundedPaResponse,
  prepareExecutionContext,
} from './receipts.ts';

/** What other devices can do here. A missing provider means that they cannot. */
export interface SessionSdkProviders {
  sessionHost: SessionHost;
  acpDispatcher?: AcpDispatcher;
  turnProvider?: TurnProvider;
  operationControlProvider?: OperationControlProvider;
  sessionOutputProvider?: SessionOutputProvider;
  executionContextProvider?: ExecutionContextProvider;
  artifactHost?: ArtifactHost;
  projectHost?: ProjectHost;
  capabilities?: {
    /** Whether sessions and turns carry the notes of the personal assistant. */
    personalAssistantMetadata?: boolean;
    /** Whether sessions can be moved between projects. */
    sessionUpdate?: boolean;
    /** Whether questions can be answered by their id. */
    permissionResponseById?: boolean;
  };
  /** Returns whether the application is in the mode that shows the projects. */
  isProjectMode?: () => boolean;
}

export interface SessionSdkOptions extends SessionSdkProviders {
  /** The id of this computer. */
  runtimeId: string;
  /** The account whose sessions these are. */
  scope: LocalIdentityScope;
  /** Ends the service for this account. */
  signal: AbortSignal;
  eventStore: SessionEventStore;
  eventHub: OutboundEventHub;
  idempotency: IdempotencyManager;
  log: CategoryLogger;
}

interface PageSizes {
  standard: number;
  maximum: number;
}

const sessionPages: PageSizes = { standard: 50, maximum: 100 };
const turnPages: PageSizes = { standard: 50, maximum: 100 };
const eventPages: PageSizes = { standard: 200, maximum: 500 };

function normalizePageSize(size: unknown, { standard, maximum }: PageSizes): number {
  if (size === undefined) return standard;
  if (typeof size !== 'number' || Number.isNaN(size)) {
    throw invalidRequest('pageSize must be a number', 'pageSize');
  }
  return Math.min(maximum, Math.max(1, Math.trunc(size)));
}

function unsupported(message: string): DesktopSessionSdkError {
  return new DesktopSessionSdkError('UNIMPLEMENTED', 'UNSUPPORTED_OPERATION', message);
}

function required<Provider>(provider: Provider | undefined, operation: string): Provider {
  if (provider === undefined) throw unsupported(`${operation} is not supported by this host`);
  return provider;
}

function denied(message: string): DesktopSessionSdkError {
  return new DesktopSessionSdkError('PERMISSION_DENIED', 'INVALID_REQUEST', message);
}

type ContextRequest = { context: RequestContext };

/**
 * Serves the sessions of this computer to the user's other devices. Checks each request and each result, and carries
 * out a repeated request only once.
 */
export class DesktopSessionSdk {
  readonly #options: SessionSdkOptions;
  /** Changes of the same session run one after another. */
  readonly #sessions = new KeyedMutex();

  constructor(options: SessionSdkOptions) {
    this.#options = options;
  }

  get runtimeId(): string {
    return this.#options.runtimeId;
  }

  listSessions(request: ListSessionsRequest): Promise<SessionPage> {
    return this.#serve(request, async () => {
      const { sessionHost } = this.#options;
      const { origin, archivedFilter = 'active_only' } = request;
      if (origin !== undefined) {
        this.#assertAssistantMetadata();
        assertText(origin, 'origin');
        assertPaString(origin);
      }
      const pageSize = normalizePageSize(request.pageSize, sessionPages);
      const page = await sessionHost.listSessions({ ...request, archivedFilter, pageSize });
      for (const session of page.sessions) this.#admit({ session });
      return page;
    });
  }

  getSession(request: SessionRequest): Promise<SessionResult> {
    return this.#serve(request, () => this.#loadSession(request));
  }

  listSessionEvents(request: ListSessionEventsRequest): Promise<SessionEventPage> {
    return this.#serve(request, async () => {
      const { sessionId, afterSeq, eventStreamId } = request;
      assertText(sessionId, 'sessionId');
      assertUnsigned(afterSeq, 'afterSeq');
      const pageSize = normalizePageSize(request.pageSize, eventPages);
      await this.#loadSession(request);
      await this.#options.sessionHost.prepareEvents?.({ sessionId });
      return this.#options.eventStore.list({ sessionId, afterSeq, pageSize, eventStreamId });
    });
  }

  listTurns(request: ListTurnsRequest): Promise<TurnPage> {
    return this.#serve(request, async () => {
      const provider = required(this.#options.turnProvider, 'turn query');
      const { sessionId, cursor = 0 } = request;
      assertText(sessionId, 'sessionId');
      assertUnsigned(cursor, 'cursor');
      const pageSize = normalizePageSize(request.pageSize, turnPages);
      const page = await provider.listTurns({ ...request, cursor, pageSize });
      const check = (value: unknown): void =>
        assertTurnPage(value, { sessionId, cursor, pageSize });
      check(page);
      return boundedPaResponse(page, check);
    });
  }

  getTurn(request: GetTurnRequest): Promise<{ turn: SdkTurn }> {
    return this.#serve(request, async () => {
      const provider = required(this.#options.turnProvider, 'turn query');
      const { sessionId, turnId } = request;
      assertText(sessionId, 'sessionId');
      assertText(turnId, 'turnId');
      const result = await provider.getTurn(request);
      const check = (value: unknown): void =>
        assertTurnReceipt(isRecord(value) ? value.turn : undefined, sessionId, turnId);
      check(result);
      return boundedPaResponse(result, check);
    });
  }

  getOperationControl(request: SessionRequest): Promise<SessionControl> {
    return this.#serve(request, async () => {
      const provider = required(this.#options.operationControlProvider, 'operation control');
      assertText(request.sessionId, 'sessionId');
      return this.#checkControl(await provider.getOperationControl(request), request);
    });
  }

  changeOperationControl(request: ChangeOperationControlRequest): Promise<SessionControl> {
    return this.#serve(request, async () => {
      const provider = required(this.#options.operationControlProvider, 'operation control');
      const { sessionId, idempotencyKey, ownerType } = request;
      assertText(sessionId, 'sessionId');
      assertText(idempotencyKey, 'idempotencyKey');
      if (ownerType !== 'user' && ownerType !== 'personal_assistant') {
        throw invalidRequest('ownerType must be user or personal_assistant', 'ownerType');
      }
      return this.#once('ChangeOperationControl', idempotencyKey, request, () =>
        this.#sessions.run(sessionId, async () =>
          this.#checkControl(await provider.changeOperationControl(request), request),
        ),
      );
    });
  }

  getSessionOutput(request: SessionRequest): Promise<SessionOutput> {
    return this.#serve(request, async () => {
      const provider = required(this.#options.sessionOutputProvider, 'session output query');
      const { sessionId } = request;
      assertText(sessionId, 'sessionId');
      const output = await provider.getSessionOutput(request);
      const check = (value: unknown): void => assertOutputReceipt(value, sessionId);
      check(output);
      return boundedPaResponse(output, check);
    });
  }

  getExecutionContext(request: SessionRequest): Promise<ExecutionContext> {
    return this.#serve(request, async () => {
      const { sessionId } = request;
      assertText(sessionId, 'sessionId');
      const provider = required(this.#options.executionContextProvider, 'execution context query');
      return prepareExecutionContext(await provider.getExecutionContext(request), sessionId);
    });
  }

  createSession(request: CreateSessionRequest): Promise<SessionResult> {
    return this.#serve(request, async () => {
      const { sessionHost } = this.#options;
      const { idempotencyKey, agentId, extraData, initialTurn } = request;
      assertText(idempotencyKey, 'idempotencyKey');
      assertText(agentId, 'agentId');
      assertSessionExtraData(extraData);
      if (extraData?.personal_assistant) this.#assertAssistantMetadata();
      let input = request;
      if (initialTurn !== undefined) {
        assertText(initialTurn.operationId, 'initialTurn.operationId');
        assertPrompt(initialTurn.prompt, 'initialTurn.prompt');
        const meta = { ...normalizeSessionTurnMeta(initialTurn.meta) };
        input = { ...request, initialTurn: { ...initialTurn, meta } };
      }
      return this.#once('CreateSession', idempotencyKey, request, async () =>
        this.#admit(await sessionHost.createSession(input)),
      );
    });
  }

  updateSession(request: UpdateSessionRequest): Promise<SessionResult> {
    return this.#serve(request, async () => {
      const { capabilities, sessionHost, runtimeId } = this.#options;
      const { projectHost, isProjectMode = () => true } = this.#options;
      const { sessionId, idempotencyKey } = request;
      assertText(sessionId, 'sessionId');
      assertText(idempotencyKey, 'idempotencyKey');
      assertUpdateMask({ ...request });
      const isMembership = assertProjectMembershipUpdate(request);
      if (isMembership && !(projectHost && isProjectMode() && capabilities?.sessionUpdate)) {
        throw unsupported('session update is unavailable');
      }
      const scope = isMembership ? `UpdateSession:${runtimeId}` : 'UpdateSession';
      return this.#change(scope, idempotencyKey, request, async () => {
        const result = this.#admit(await sessionHost.updateSession(request), sessionId);
        if (isMembership && result.session.projectId !== request.patch.projectId) {
          throw invalidReceipt('session adapter did not confirm project membership');
        }
        return result;
      });
    });
  }

  archiveSession(request: ArchiveSessionRequest): Promise<SessionResult> {
    return this.#serve(request, async () => {
      const { sessionId, idempotencyKey, expectedVersion } = request;
      assertText(sessionId, 'sessionId');
      assertText(idempotencyKey, 'idempotencyKey');
      if (expectedVersion !== undefined) assertUnsigned(expectedVersion, 'expectedVersion');
      return this.#change('ArchiveSession', idempotencyKey, request, async () => {
        const result = await this.#options.sessionHost.archiveSession(request);
        this.#admit(result, sessionId);
        if (result.session.archived) return result;
        throw invalidReceipt('archiveSession adapter returned an active session');
      });
    });
  }

  activateSession(request: ActivateSessionRequest): Promise<SessionActivation> {
    return this.#serve(request, async () => {
      const { sessionId, operationId } = request;
      assertText(sessionId, 'sessionId');
      assertText(operationId, 'operationId');
      return this.#change('ActivateSession', operationId, request, async () =>
        this.#admit(await this.#options.sessionHost.activateSession(request), sessionId),
      );
    });
  }

  /** Hands a message of the agent client protocol to the session. The dispatcher keeps the messages in order. */
  dispatchAcp(request: DispatchAcpRequest): Promise<unknown> {
    return this.#serve(request, async () => {
      const dispatcher = required(this.#options.acpDispatcher, 'message dispatch');
      const { sessionId, operationId, jsonRpcMessage } = request;
      assertText(sessionId, 'sessionId');
      assertText(operationId, 'operationId');
      if (!isJsonRpcMessage(jsonRpcMessage)) {
        throw invalidRequest('jsonRpcMessage must be a JSON-RPC 2.0 message', 'jsonRpcMessage');
      }
      await this.#assertOperator(request);
      this.#checkMessage(request);
      const { session } = await this.#loadSession(request);
      return this.#once('DispatchAcp', operationId, request, async () => {
        if (!session.archived) return dispatcher.dispatchAcp(request);
        // The sender of a message to a busy session would wait until somebody restores this one.
        const message = 'the session is archived';
        throw new DesktopSessionSdkError('NOT_FOUND', 'SESSION_NOT_FOUND', message);
      });
    });
  }

  inspectArtifact(request: InspectArtifactRequest): Promise<ArtifactDescription> {
    return this.#serve(request, async () => {
      assertRelativeWorkspacePath(request.relativePath);
      const host = required(this.#options.artifactHost, 'artifact upload');
      await this.#loadSession(request);
      return host.inspectArtifact(request);
    });
  }

  uploadArtifact(request: UploadArtifactRequest): Promise<unknown> {
    return this.#serve(request, async () => {
      const { sessionId, transferId } = request;
      assertText(sessionId, 'sessionId');
      assertText(transferId, 'transferId');
      assertRelativeWorkspacePath(request.relativePath);
      assertUnsigned(request.expectedSizeBytes, 'expectedSizeBytes');
      assertText(request.expectedFileVersion, 'expectedFileVersion');
      assertText(request.expectedSha256, 'expectedSha256');
      const host = required(this.#options.artifactHost, 'artifact upload');
      return this.#once('UploadArtifact', transferId, request, async () => {
        await this.#loadSession(request);
        return host.uploadArtifact(request);
      });
    });
  }

  createProject(request: CreateProjectRequest): Promise<ProjectReceipt> {
    return this.#changeProject('createProject', request, { name: true });
  }

  updateProject(request: UpdateProjectRequest): Promise<ProjectReceipt> {
    return this.#changeProject('updateProject', request, { name: true, projectId: true });
  }

  removeProject(request: ProjectRequest): Promise<ProjectReceipt> {
    return this.#changeProject('removeProject', request, { projectId: true });
  }

  archiveProjectSessions(request: ProjectRequest): Promise<ProjectArchiveReceipt> {
    return this.#changeProject('archiveProjectSessions', request, { projectId: true });
  }

  /**
   * Adds an event to the log of a session and has it sent to the other devices. Called by this computer only. Runs
   * synchronously, so that the number of the last event can be read right before.
   */
  publishSessionEvent(publication: SessionEventPublication): SessionEventIdentity {
    const { runtimeId, scope, signal, eventStore, eventHub } = this.#options;
    const { seq, sessionId, sourceEventId, jsonRpcMessage } = publication;
    if (signal.aborted) throw runtimeNotReady();
    if (publication.runtimeId !== runtimeId) {
      throw denied('request runtime_id does not match this desktop runtime');
    }
    assertText(sessionId, 'sessionId');
    assertText(sourceEventId, 'sourceEventId');
    assertUnsigned(seq, 'seq');
    if (seq === 0) throw invalidRequest('seq must be greater than 0', 'seq');
    if (!isJsonRpcMessage(jsonRpcMessage)) {
      throw invalidRequest('jsonRpcMessage must be a JSON-RPC 2.0 message', 'jsonRpcMessage');
    }
    return runWithChatIdentityScope(scope, () => {
      eventStore.ensureSessionStream({ runtimeId, sessionId });
      const stored = eventStore.append(publication);
      eventHub.publish();
      return stored;
    });
  }

  /** Runs an operation as the account whose sessions these are. Its result is dropped if the account has changed. */
  async #serve<Result>(request: ContextRequest, work: () => Promise<Result>): Promise<Result> {
    const { runtimeId, scope, signal, log } = this.#options;
    try {
      assertRuntimeContext(request.context, runtimeId);
      await waitForChatIdentityScope(scope, signal);
      const result = await beforeDeadline(request.context, () =>
        runWithChatIdentityScope(scope, work),
      );
      await waitForChatIdentityScope(scope, signal);
      return result;
    } catch (error) {
      if (signal.aborted) throw runtimeNotReady();
      const failure = toSessionSdkError(error);
      if (failure.code === 'DEADLINE_EXCEEDED' && 'jsonRpcMessage' in request) {
        const { sessionId } = request as DispatchAcpRequest;
        log.info('Request deadline exceeded, the local turn keeps running', { sessionId });
      }
      if (failure !== error && failure.code === 'INTERNAL') {
        log.error('A request of another device failed', { error: errorMessage(error) });
      }
      throw failure;
    }
  }

  #once<Response>(
    scope: string,
    key: string,
    request: ContextRequest,
    work: () => Promise<Response>,
  ): Promise<Response> {
    // A repetition has a request id and a deadline of its own.
    const { context, ...fields } = request;
    const fingerprint = canonicalJsonDigest({ ...fields, actorType: context.actorType });
    return this.#options.idempotency.run(scope, key, fingerprint, work);
  }

  #change<Response>(
    scope: string,
    key: string,
    request: SessionRequest,
    work: () => Promise<Response>,
  ): Promise<Response> {
    return this.#once(scope, key, request, () => this.#sessions.run(request.sessionId, work));
  }

  #changeProject<Operation extends keyof ProjectHost>(
    operation: Operation,
    request: Parameters<ProjectHost[Operation]>[0],
    fields: { name?: boolean; projectId?: boolean },
  ): ReturnType<ProjectHost[Operation]> {
    const change = this.#serve(request, async () => {
      assertProjectRequest({ ...request }, fields);
      const host = this.#requireProjects();
      const run = host[operation].bind(host) as (given: typeof request) => Promise<unknown>;
      return this.#once(operation, request.idempotencyKey, request, async () => {
        const receipt = await run(request);
        assertProjectReceipt(receipt, {
          expectedProjectId: 'projectId' in request ? request.projectId : undefined,
          isArchive: operation === 'archiveProjectSessions',
        });
        return receipt;
      });
    });
    return change as ReturnType<ProjectHost[Operation]>;
  }

  async #loadSession({ sessionId }: { sessionId: string }): Promise<SessionResult> {
    assertText(sessionId, 'sessionId');
    return this.#admit(await this.#options.sessionHost.getSession({ sessionId }), sessionId);
  }

  /** Checks a session that is about to leave this computer, and has its log exist. */
  #admit<Result extends SessionResult>(result: Result, sessionId?: string): Result {
    const { runtimeId, eventStore } = this.#options;
    assertSessionRecord(result.session, runtimeId, sessionId);
    eventStore.ensureSessionStream(result.session);
    return result;
  }

  #checkControl(control: SessionControl, { sessionId }: { sessionId: string }): SessionControl {
    const check = (value: unknown): void => assertControlReceipt(value, sessionId);
    check(control);
    return boundedPaResponse(control, check);
  }

  #requireProjects(): ProjectHost {
    const { projectHost, isProjectMode = () => true } = this.#options;
    const host = required(projectHost, 'project management');
    if (!isProjectMode()) throw unsupported('projects are not available in this app mode');
    return host;
  }

  #assertAssistantMetadata(): void {
    if (this.#options.capabilities?.personalAssistantMetadata) return;
    throw unsupported('personal assistant metadata is not supported by this host');
  }

  /**
   * Throws if the personal assistant writes in a session that it does not operate. The user always may, and so takes the
   * session back.
   */
  async #assertOperator({ context, sessionId, jsonRpcMessage }: DispatchAcpRequest): Promise<void> {
    if (context.actorType !== 'personal_assistant') return;
    // Only the user decides what an agent may do on this computer.
    if (!('method' in jsonRpcMessage) || jsonRpcMessage.method !== 'session/prompt') {
      throw denied('the personal assistant can only send prompts');
    }
    const provider = required(this.#options.operationControlProvider, 'operation control');
    const { control } = await provider.getOperationControl({ sessionId });
    if (control.ownerType !== 'personal_assistant') {
      throw denied('the session is operated by another actor');
    }
  }

  #checkMessage({ context, sessionId, jsonRpcMessage }: DispatchAcpRequest): void {
    const { method, params } = { method: undefined, params: undefined, ...jsonRpcMessage };
    const isForSession = (params?.sessionId ?? sessionId) === sessionId;
    if (!isForSession) throw invalidRequest('the message is for another session', 'sessionId');
    if (method === 'session/prompt') {
      assertPrompt(params?.prompt, 'prompt');
      const meta = params?._meta;
      if (isRecord(meta) && 'personal_assistant' in meta) {
        this.#assertAssistantMetadata();
        if (context.actorType !== 'personal_assistant') {
          throw denied('only the personal assistant may send its metadata');
        }
      }
    }
    const isAnswerById = assertPermissionResponseById(jsonRpcMessage, sessionId);
    if (isAnswerById && !this.#options.capabilities?.permissionResponseById) {
      throw unsupported('permission response by ID is not supported by this host');
    }
  }
}

/** Returns the result of `work`, or throws when nobody waits for it any more. Work that has begun goes on. */
async function beforeDeadline<Result>(
  { deadlineAt }: RequestContext,
  work: () => Promise<Result>,
): Promise<Result> {
  if (!deadlineAt) return work();
  const exceeded = new DesktopSessionSdkError(
    'DEADLINE_EXCEEDED',
    'DEADLINE_EXCEEDED',
    'request deadline exceeded',
  );
  const remainingMs = Date.parse(deadlineAt) - Date.now();
  if (remainingMs <= 0) throw exceeded;
  const deadline = new AbortController();
  const timer = setTimeout(() => deadline.abort(exceeded), Math.min(remainingMs, longestTimerMs));
  try {
    return await untilAborted(work(), deadline.signal);
  } finally {
    clearTimeout(timer);
  }
}

function assertPrompt(prompt: unknown, field: string): void {
  if (Array.isArray(prompt) && prompt.length > 0 && prompt.every(isRecord)) return;
  throw invalidRequest(`${field} must be a list of content blocks`, field);
}
