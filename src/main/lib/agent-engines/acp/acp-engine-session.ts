import { randomUUID } from 'node:crypto';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { AcpEventMapper } from '../events/acp-event-mapper.ts';
import { type EngineEvent, ROOT_ENGINE_EVENT_SCOPE } from '../events/engine-event.ts';
import { EngineEventChannel, type EngineEventListener } from '../events/engine-event-channel.ts';
import type { EngineInteractionHandler } from '../events/engine-interaction.ts';
import type {
  EngineId,
  EnginePromptInput,
  EnginePromptOptions,
  EngineRunResult,
  EngineSession,
  EngineSessionConfig,
} from '../events/engine-session.ts';
import { fieldsOf, readEach, textOf } from '../events/wire-values.ts';
import type { EngineFailureDecoder } from '../failures/engine-failure.ts';
import { createEngineCleanupError } from '../failures/engine-failure-error.ts';
import type { EngineDiagnosticSink } from '../processes/engine-diagnostics.ts';
import { type AcpCapabilities, updateSessionControlCapabilities } from './acp-agent.ts';
import { PERMISSION_METHOD } from './acp-interaction-codec.ts';
import { AcpInteractions } from './acp-interactions.ts';
import type { AcpPeer, AcpProcess } from './acp-process.ts';
import { AcpRuns } from './acp-runs.ts';
import type { AcpEngineProfile } from './engine-profiles.ts';
import type { JsonRpcId, ResponseRecord, TransportFailure } from './json-rpc-connection.ts';
import { buildSessionParams, type OpenedAcpSession, readNewSession } from './open-session.ts';
import {
  ParentContextExecutions,
  type ParentContextRequest,
  type ParentContextSnapshot,
  parseNuvikPromptSuggestionNotification,
  type PromptSuggestion,
  readParentContextSnapshot,
} from './parent-context.ts';
import { SessionDiagnostics } from './session-diagnostics.ts';
import { ACP_DIRECTORIES_METHOD, canAddDirectories } from '../events/session-directories.ts';

export interface AcpSessionDeps {
  acp: AcpProcess;
  config: EngineSessionConfig;
  profile: AcpEngineProfile;
  failureDecoder: EngineFailureDecoder;
  interactionHandler: EngineInteractionHandler;
  onDiagnostic: EngineDiagnosticSink;
  isResident: boolean;
  /** Returns true if the project has gained programs that are not hidden from the engine. */
  seesProjectPrograms: () => boolean;
  /** Gives the process back. It gets the engine's session if that is idle and can be used again. */
  release: (idleSession?: OpenedAcpSession) => Promise<void>;
}

/** The host's side of one session of an engine that speaks the Agent Client Protocol. */
export class AcpEngineSession implements EngineSession, AcpPeer {
  readonly #deps: AcpSessionDeps;
  readonly #channel = new EngineEventChannel();
  readonly #suggestions = new Emitter<PromptSuggestion>();
  readonly #forkedSessions = new Map<string, { detach: Dispose }>();
  readonly #diagnostics: SessionDiagnostics;
  readonly #runs: AcpRuns;
  readonly #interactions: AcpInteractions;
  readonly #parentContext: ParentContextExecutions;
  readonly #detachFromProcess: Dispose;
  #opened: OpenedAcpSession | undefined;
  #promptId: string | undefined;
  #closing: Promise<void> | undefined;
  #isDetached = false;
  capabilities: AcpCapabilities;

  constructor(deps: AcpSessionDeps) {
    const { acp, config, profile, failureDecoder, onDiagnostic } = deps;
    const { engineId } = config;
    const mapper = new AcpEventMapper(profile.childRunStrategy);
    this.#deps = deps;
    this.capabilities = acp.agent.capabilities;
    this.#diagnostics = new SessionDiagnostics({
      engineId,
      executionEnv: config.diagnosticContext?.executionEnv,
      pid: acp.process.child.pid,
      agent: acp.agent,
      onDiagnostic,
    });
    this.#runs = new AcpRuns({
      acp,
      model: config.model,
      mapper,
      failureDecoder,
      diagnostics: this.#diagnostics,
      createUpdateReader: profile.createUpdateReader,
      emit: (event, scope) => this.emitMappedEvent(event, scope),
    });
    this.#interactions = new AcpInteractions({
      engineId,
      profile,
      mapper,
      handler: deps.interactionHandler,
      emit: (events) => events.forEach(({ event, scope }) => this.emitMappedEvent(event, scope)),
      onDiagnostic,
    });
    this.#parentContext = new ParentContextExecutions(acp.connection);
    this.#detachFromProcess = acp.attach(this);
  }

  get engineId(): EngineId {
    return this.#deps.config.engineId;
  }

  get harnessSessionId(): string | undefined {
    return this.#opened?.sessionId;
  }

  get resumed(): boolean {
    return this.#opened?.resumed ?? false;
  }

  get residentProcess(): boolean {
    return this.#deps.isResident;
  }

  get pid(): number | undefined {
    return this.#deps.acp.process.child.pid;
  }

  get isReusable(): boolean {
    const { acp, seesProjectPrograms } = this.#deps;
    const isOpen = !this.#isDetached && this.#opened !== undefined && acp.connection.isOpen;
    // OpenCode loads a project's tools with its first prompt, which may come long after the start.
    return isOpen && !seesProjectPrograms();
  }

  /** Announces the follow-ups that the engine suggests for the latest prompt. */
  readonly onPromptSuggestion = this.#suggestions.on;

  /** Binds this object to the session that the engine has opened. */
  adopt(opened: OpenedAcpSession): void {
    this.#opened = opened;
    this.capabilities = updateSessionControlCapabilities(this.capabilities, opened.answer);
    this.#diagnostics.markIdle();
  }

  subscribe(listener: EngineEventListener): Dispose {
    return this.#channel.subscribe(listener);
  }

  async prompt(
    input: EnginePromptInput,
    options: EnginePromptOptions = {},
  ): Promise<EngineRunResult & { parentContext?: ParentContextSnapshot }> {
    const { runId = randomUUID(), signal } = options;
    const sessionId = this.harnessSessionId ?? '';
    if (!this.#runs.signal) this.#promptId = runId;
    const { metadata, ...result } = await this.#runs.run(sessionId, input, {
      ...options,
      runId,
      // The process of a closed session may already serve another one.
      signal: this.#isDetached ? AbortSignal.abort() : signal,
    });
    const capability = this.capabilities.parentContext;
    if (!capability || result.stopReason !== 'end_turn') return result;
    const source = { ...options.source, sessionId, promptId: runId };
    const parentContext = readParentContextSnapshot(metadata, sessionId, source, capability);
    return { ...result, parentContext };
  }

  cancel(): Promise<void> {
    return this.#runs.cancel();
  }

  async addDirectories(directories: readonly string[]): Promise<string[]> {
    if (!this.isReusable || !canAddDirectories(this)) {
      throw new Error('Engine does not support active directory updates');
    }
    const { acp } = this.#deps;
    const params = { version: 1, sessionId: this.harnessSessionId, directories: [...directories] };
    const answer = await acp
      .request(ACP_DIRECTORIES_METHOD, params, { label: 'addDirectories' })
      .catch((error: unknown) => Promise.reject(acp.withStderrContext(error)));
    return readEach(fieldsOf(answer).directories, textOf);
  }

  /** Runs a small job on the context of a finished prompt, and returns its text. */
  runParentContext(request: ParentContextRequest): Promise<string> {
    return this.#parentContext.run(request);
  }

  cancelParentContext(executionId: string): Promise<void> {
    return this.#parentContext.cancel(executionId);
  }

  /** Opens a temporary copy of this session on the same process. Closing the copy deletes it. */
  async fork(interactionHandler = this.#deps.interactionHandler): Promise<AcpEngineSession> {
    const { acp, config, profile } = this.#deps;
    if (!this.isReusable || !this.capabilities.forkSession) {
      throw new Error('Engine does not support forking sessions');
    }
    const params = {
      ...buildSessionParams(acp, config, profile),
      sessionId: this.harnessSessionId,
    };
    const opened = readNewSession(await acp.request('session/fork', params));
    const release = () => this.closeForkedSession(opened.sessionId);
    const fork = new AcpEngineSession({ ...this.#deps, interactionHandler, release });
    fork.adopt(opened);
    this.#forkedSessions.set(opened.sessionId, { detach: () => void fork.#detach() });
    return fork;
  }

  async closeForkedSession(sessionId: string): Promise<void> {
    const entry = this.#forkedSessions.get(sessionId);
    if (!entry) return;
    this.#forkedSessions.delete(sessionId);
    const { acp } = this.#deps;
    const errors: unknown[] = [];
    const send = async (method: string): Promise<void> => {
      if (!acp.connection.isOpen) return;
      await acp.request(method, { sessionId }).catch((error: unknown) => errors.push(error));
    };
    if (this.capabilities.closeSession) await send('session/close');
    if (this.capabilities.deleteSession) await send('session/delete');
    entry.detach();
    if (errors.length > 0) throw acp.withStderrContext(errors[0]);
  }

  close(): Promise<void> {
    this.#closing ??= this.#close().catch((error: unknown) => {
      this.#closing = undefined;
      throw createEngineCleanupError(error);
    });
    return this.#closing;
  }

  emitMappedEvent(event: EngineEvent, scope = ROOT_ENGINE_EVENT_SCOPE): void {
    this.#diagnostics.observeEvent(event, scope);
    this.#channel.emit(event, scope);
  }

  onNotification(method: string, params: unknown): void {
    if (method === 'session/update')
      return this.#runs.handleUpdate(fieldsOf(fieldsOf(params).update));
    const suggestion = parseNuvikPromptSuggestionNotification(
      method,
      params,
      this.harnessSessionId,
      this.#promptId,
    );
    if (suggestion) this.#suggestions.emit(suggestion);
  }

  onRequest(method: string, params: unknown, id: JsonRpcId): Promise<object> {
    if (method === PERMISSION_METHOD) this.#diagnostics.beginPermissionDiagnostic(id);
    return this.#interactions.answer(method, params, String(id), this.#runs.signal);
  }

  onResponse(record: ResponseRecord): void {
    this.#diagnostics.observePermissionResponse(record);
  }

  onTransportFailure(failure: TransportFailure): void {
    this.#diagnostics.reportTransportFailure(failure);
  }

  handleUnexpectedProcessExit(
    code: number | null,
    signal: string | null,
    closeConnection = true,
  ): void {
    this.#runs.handleUnexpectedProcessExit(code, signal, closeConnection);
  }

  async #close(): Promise<void> {
    const wasUsable = this.isReusable;
    const wasIdle = this.#detach();
    const forks = [...this.#forkedSessions.keys()];
    // A fork that cannot be deleted must not keep the process alive.
    await Promise.allSettled(forks.map((sessionId) => this.closeForkedSession(sessionId)));
    await this.#deps.release(wasUsable && wasIdle ? this.#opened : undefined);
  }

  /** Stops listening to the engine. Returns false if that cut a run short. */
  #detach(): boolean {
    this.#isDetached = true;
    const wasRunning = this.#runs.abandon();
    this.#detachFromProcess();
    this.#channel.clear();
    return !wasRunning;
  }
}
