import { randomUUID } from 'node:crypto';
import type { PreviewAgentEvent } from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  Acknowledgement,
  CancelDisposition,
  OwnerCommand,
  PreviewRunEvent,
  RegisteredAgentProfile,
  ReliableRunEvent,
  ResourceHandle,
} from '../owner/agent-run.ts';
import { isTerminalRunEvent } from '../owner/run-feeds.ts';
import {
  type AgentAcceptanceSnapshot,
  type AgentInputItem,
  type AgentResponseScope,
  isTerminalStatus,
} from '../response-model.ts';
import type { ResponseAdmissionRepository } from './response-store.ts';
import {
  createHostRunEvent,
  InvalidRunEventError,
  isHostRunEvent,
  projectRunEvent,
  toPreviewEvent,
} from './run-events.ts';
import type { RunOwner } from './run-owner.ts';
import type { SessionInputService } from './session-inputs.ts';
import type { AgentSessionKey } from './session-queue.ts';

interface SkillSelection {
  readonly skills: readonly unknown[];
  readonly hostSkills: unknown;
}

/** What a run needs to know about its application. */
export interface RunEnvironment {
  /** Returns the stored definition of an application's agent. */
  readonly readAgentSpec: (
    appId: string,
    agent: AgentAcceptanceSnapshot & { readonly source: 'app' },
  ) => Readonly<Record<string, unknown>>;
  readonly resolveSkills: (
    appId: string,
    agentId: string,
    capabilities: unknown,
  ) => Promise<SkillSelection>;
  /** Throws once no agent of the application may work, for instance because it was removed. */
  readonly assertAppActive: (appId: string) => void;
}

interface Deps extends RunEnvironment {
  readonly owner: RunOwner;
  readonly store: ResponseAdmissionRepository;
  readonly inputs: SessionInputService;
  /** Called after the end of a response is stored. */
  readonly onEnded: (
    session: AgentSessionKey,
    responseId: string,
    end: { readonly isStoppedByUser: boolean },
  ) => void;
  readonly log: CategoryLogger;
  readonly now: () => number;
}

interface Run {
  readonly controller: AbortController;
  /** Resolves once the owner has accepted the run, or it has failed to start. */
  readonly started: Promise<void>;
  readonly done: Promise<unknown>;
}

interface Preview {
  /** The number of the newest stored event at that time. */
  readonly after: number;
  readonly event: PreviewAgentEvent;
}

const retryTiming = { firstMs: 200, maxMs: 30_000 };
const cancelTimeoutMs = 5000;
const missingSkillCodes = ['SKILL_NOT_FOUND', 'INVALID_INPUT', 'STORAGE_UNAVAILABLE'];

/** Starts the runs of responses, and stores the events that the owner reports about them. */
export class ResponseRuns {
  readonly #deps: Deps;
  readonly #runs = new Map<string, Run>();
  readonly #previews = new Emitter<Preview>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get onPreview(): Emitter<Preview>['on'] {
    return this.#previews.on;
  }

  isRunning(responseId: string): boolean {
    return this.#runs.has(responseId);
  }

  /** Starts the run of a response. */
  start(session: AgentSessionKey, responseId: string): void {
    const controller = new AbortController();
    // In a later step, so that the caller that has created the response still sees it queued.
    const started = Promise.resolve().then(() => this.#start(session, responseId, controller));
    this.#follow(session, responseId, controller, started);
  }

  /** Follows a run that an earlier start has begun. */
  resume(session: AgentSessionKey, responseId: string): void {
    this.#follow(session, responseId, new AbortController(), Promise.resolve());
  }

  async requestCancel(
    responseId: string,
    clientRequestId: string,
  ): Promise<Acknowledgement<CancelDisposition>> {
    await this.#runs.get(responseId)?.started;
    return this.#deps.owner.requestCancel({ ownerRunId: responseId, clientRequestId });
  }

  /** Returns true if the agent has got the text. */
  async steer(responseId: string, clientRequestId: string, text: string): Promise<boolean> {
    await this.#runs.get(responseId)?.started;
    const request = { ownerRunId: responseId, clientRequestId, text };
    const { disposition } = await this.#deps.owner.requestSteer(request);
    return disposition === 'accepted';
  }

  /** Ends a response that has not started. `alongside` joins the transaction. */
  cancelQueued(appId: string, responseId: string, alongside?: () => unknown): void {
    const time = this.#time();
    const event = createHostRunEvent(responseId, 'run.cancelled', { completedAt: time }, time);
    this.#project(appId, event, alongside);
  }

  /** Ends a response whose run is gone. */
  endByRestart(appId: string, responseId: string): void {
    const time = this.#time();
    const payload = { completedAt: time, reason: 'runtime_restart' };
    this.#project(appId, createHostRunEvent(responseId, 'run.incomplete', payload, time));
  }

  /**
   * Ends a response, and its run unless that `goesOn` for the user. Resolves once nothing more is stored about the
   * response.
   */
  async end(appId: string, responseId: string, { goesOn }: { goesOn: boolean }): Promise<void> {
    const run = this.#runs.get(responseId);
    this.endByRestart(appId, responseId);
    if (!goesOn) await this.requestCancel(responseId, 'host:application_ended');
    if (!run) return;
    if (!goesOn) await waitAtMost(cancelTimeoutMs, run.done);
    run.controller.abort();
    await run.done;
  }

  /** Stops following the runs, which go on. */
  async stop(): Promise<void> {
    const runs = Array.from(this.#runs.values());
    for (const { controller } of runs) controller.abort();
    await Promise.allSettled(runs.map(({ done }) => done));
    this.#runs.clear();
  }

  async #start(
    session: AgentSessionKey,
    responseId: string,
    controller: AbortController,
  ): Promise<void> {
    const { inputs, owner, store, log } = this.#deps;
    const { signal } = controller;
    try {
      if (signal.aborted) return;
      inputs.submitResponse(session, responseId);
      const command = await this.#createCommand(session.appId, responseId);
      if (signal.aborted) return;
      // Nothing will be reported about a run that was cancelled before it started.
      if (store.isTerminal(session.appId, responseId)) controller.abort();
      else await owner.start(command);
    } catch (error) {
      if (signal.aborted) return;
      const message = errorMessage(error);
      log.warn('Failed to start a response', { responseId, error: message });
      owner.recordActivationFailure(responseId, message);
    }
  }

  async #createCommand(appId: string, responseId: string): Promise<OwnerCommand> {
    const { scope, response, target } = this.#deps.store.ensureLoaded(appId, responseId);
    const assertActive = (): void => this.#deps.assertAppActive(appId);
    assertActive();
    const registeredAgent = await this.#createProfile(scope, responseId);
    return {
      ownerRunId: responseId,
      session: { kind: 'agentDock', sessionId: scope.appSessionId, agent: scope.agent },
      target,
      input: response.input,
      resourceHandles: listResourceHandles(response.input),
      executionScope: { appId },
      executionLease: { assertActive },
      ...(registeredAgent && { registeredAgent }),
    };
  }

  async #createProfile(
    { appId, agent }: AgentResponseScope,
    responseId: string,
  ): Promise<RegisteredAgentProfile | undefined> {
    const selection = await this.#resolveSkillCapabilities(appId, agent);
    if (agent.source === 'host' || !selection) return undefined;
    return { responseId, appId, spec: this.#deps.readAgentSpec(appId, agent), ...selection };
  }

  /** Returns the skills that an application's agent has. The host's own agent has no selection. */
  async #resolveSkillCapabilities(
    appId: string,
    agent: AgentAcceptanceSnapshot,
  ): Promise<SkillSelection | undefined> {
    if (agent.source === 'host') return undefined;
    const { capabilities } = this.#deps.readAgentSpec(appId, agent);
    try {
      return await this.#deps.resolveSkills(appId, agent.id, capabilities);
    } catch (error) {
      if (!missingSkillCodes.includes(errorCode(error) ?? '')) throw error;
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', errorMessage(error));
    }
  }

  #follow(
    { appId }: AgentSessionKey,
    responseId: string,
    controller: AbortController,
    started: Promise<void>,
  ): void {
    const { signal } = controller;
    const events = this.#consumeEvents(appId, responseId, started, signal);
    const done = Promise.all([
      started,
      events.finally(() => controller.abort()),
      this.#consumePreviewEvents(appId, responseId, signal),
    ]).finally(() => {
      if (this.#runs.get(responseId)?.controller === controller) this.#runs.delete(responseId);
      this.#deps.store.release(responseId);
    });
    this.#runs.set(responseId, { controller, started, done });
  }

  async #consumeEvents(
    appId: string,
    responseId: string,
    started: Promise<void>,
    signal: AbortSignal,
  ): Promise<void> {
    const { owner, log } = this.#deps;
    for (let failures = 0; !signal.aborted; failures += 1) {
      try {
        for await (const event of owner.reliableEvents({ ownerRunId: responseId, signal })) {
          if (signal.aborted) return;
          this.#storeEvent(appId, event);
          owner.acknowledge(event.sourceEventId);
          if (isTerminalRunEvent(event)) return;
          failures = 0;
        }
        await started;
        if (signal.aborted) return;
        if (!owner.inspectRun(responseId)) {
          this.endByRestart(appId, responseId);
          return;
        }
      } catch (error) {
        const data = { responseId, error: errorMessage(error) };
        log.warn('Failed to store the events of a response', data);
      }
      await delay(backoffDelay(failures, retryTiming), signal).catch(() => {});
    }
  }

  #storeEvent(appId: string, event: ReliableRunEvent): void {
    try {
      this.#project(appId, event);
    } catch (error) {
      // Readers learn that something is missing until the next attempt succeeds.
      this.#deps.store.markUnavailable(event.ownerRunId);
      throw error;
    }
  }

  /** Stores what an event changes. `alongside` joins the transaction. */
  #project(appId: string, event: ReliableRunEvent, alongside?: () => unknown): void {
    const { store, inputs } = this.#deps;
    const { ownerRunId: responseId, sourceEventId } = event;
    const stored = store.find(appId, responseId);
    if (!stored || isTerminalStatus(stored.response.status)) return;
    if (store.hasSourceEvent(appId, responseId, sourceEventId)) return;
    const { scope, response } = stored;
    const projected = projectRunEvent(response, event);
    const isOver = isTerminalStatus(projected.response.status);
    try {
      store.append(appId, sourceEventId, projected, () => {
        alongside?.();
        if (!isOver) return;
        const beforeStart = projected.response.startedAt === undefined;
        inputs.failResponse(scope, responseId, { beforeStart });
      });
    } catch (error) {
      if (!(error instanceof InvalidRunEventError) || isHostRunEvent(event)) throw error;
      this.#failInvalid(appId, event, error);
      return;
    }
    if (!isOver) return;
    const isStoppedByUser = event.type === 'run.cancelled' && event.payload.byUser === true;
    this.#deps.onEnded(scope, responseId, { isStoppedByUser });
  }

  /** Ends a response whose run reports something that nobody could read. */
  #failInvalid(appId: string, { ownerRunId, type }: ReliableRunEvent, { message }: Error): void {
    const data = { responseId: ownerRunId, type, error: message };
    this.#deps.log.error('Failed to read an event of a response', data);
    const time = this.#time();
    const payload = { completedAt: time, error: { code: 'INTERNAL_ERROR', message } } as const;
    this.#project(appId, createHostRunEvent(ownerRunId, 'run.failed', payload, time));
    void this.requestCancel(ownerRunId, 'host:invalid_event').catch(() => {});
  }

  async #consumePreviewEvents(
    appId: string,
    responseId: string,
    signal: AbortSignal,
  ): Promise<void> {
    const { owner, store, log } = this.#deps;
    const streamId = randomUUID();
    let offset = 0;
    try {
      for await (const event of owner.previewEvents({ ownerRunId: responseId, signal })) {
        if (signal.aborted || store.isTerminal(appId, responseId)) return;
        if (event.ownerRunId !== responseId) continue;
        this.#publishPreview(appId, event, { streamId, offset });
        offset += 1;
      }
    } catch (error) {
      if (signal.aborted) return;
      const data = { responseId, error: errorMessage(error) };
      log.warn('Agent Owner preview event stream failed', data);
    }
  }

  #publishPreview(
    appId: string,
    preview: PreviewRunEvent,
    position: { readonly streamId: string; readonly offset: number },
  ): void {
    if (!this.#previews.hasListeners) return;
    const { ownerRunId } = preview;
    const { response } = this.#deps.store.ensureLoaded(appId, ownerRunId);
    const event = toPreviewEvent(preview, position, new Date(this.#deps.now()));
    this.#previews.emit({ after: response.latestSequenceNumber, event });
    this.#deps.store.notifyChange(ownerRunId);
  }

  #time(): string {
    return new Date(this.#deps.now()).toISOString();
  }
}

/** Returns each resource of the input once, in order. */
function listResourceHandles(input: readonly AgentInputItem[]): ResourceHandle[] {
  const handles = new Map<string, ResourceHandle>();
  for (const item of input) {
    if (item.type !== 'resource') continue;
    const { providerId, id, kind } = item.resource;
    const handle = { providerId, id, kind };
    handles.set(JSON.stringify(handle), handle);
  }
  return Array.from(handles.values());
}
