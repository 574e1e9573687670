import type { CallToolResult } from '@modelcontextprotocol/server';
import { addEngineSessionDirectories } from '#main/lib/agent-engines/events/session-directories.ts';
import type { EngineEvent, EngineEventScope } from '#main/lib/agent-engines/events/engine-event.ts';
import type {
  EnginePromptInput,
  EngineRunResult,
} from '#main/lib/agent-engines/events/engine-session.ts';
import type { DefaultAgentRuntimeHost } from '#main/lib/agent-engines/runtime-host/runtime-host.ts';
import { maxStopHookRounds } from '#platform/agent-sdk/hooks.ts';
import { rewriteUserText } from '#platform/agent-sdk/plugin-commands.ts';
import { asReminder } from '#platform/agent-sdk/reminder.ts';
import { AgentRuntimeExitedError } from '#main/lib/agent-engines/main-session/runtime-errors.ts';
import { agentTraceService } from '#main/lib/observability/traces/agent-trace-service.ts';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { BoundLogger } from '#shared/bound-logger.ts';
import { errorName } from '#shared/errors.ts';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type {
  ContextUsageSource,
  EngineOutput,
  EngineSteering,
  EngineTurn,
} from '../turns/turn-engine.ts';
import { extractTaskMetricsUsage } from '../turns/turn-metrics.ts';
import type { TurnKey } from '../sdk-events/mcp-tool-result-sidecar.ts';
import { type EngineRuntime, noteContextUsage } from './engine-runtime.ts';
import type { EngineToolCall } from './tool-server.ts';
import { auxiliaryEventTypes, createChannelFailure, cutAnswer } from './turn-failures.ts';
import { splitUserMessage, toEnginePrompt } from './turn-input.ts';
import { EngineTurnProjection, type ProjectionDeps } from './turn-projection.ts';
import { SteeringInbox } from './turn-steering.ts';
import { runEngineToolCall } from './turn-tool-calls.ts';

const stopTimeoutMs = 5000;
const resultDelayMs = 1000;
const maxContinuations = 3;

type RunEnd = Omit<EngineRunResult, 'runId'>;
const cancelled: RunEnd = { stopReason: 'cancelled' };

export interface TurnDeps extends ProjectionDeps {
  host: DefaultAgentRuntimeHost;
}

export interface TurnRequest {
  runtime: EngineRuntime;
  key: TurnKey;
  turnId: string;
  /** Absent if the turn only answers the runtime's reminders. */
  message?: SdkUserMessage;
  /** Returns the prompt that a steered message with a plugin's command stands for. */
  compileCommand?: (said: string) => string | undefined;
  /** Returns the earlier conversation if the session lacks it. Throws if the input does not fit the model. */
  onSessionPromptStarting: (runtime: EngineRuntime, text: string) => string;
  /** Replaces the runtime with one that has no history. */
  recreateRuntime: () => Promise<EngineRuntime>;
  onContextRetry?: () => void;
  /** Ends the runtime of an engine that does not stop. Returns false if it may still be running. */
  killRuntime: () => Promise<boolean>;
  onEnd: (runtime: EngineRuntime) => void;
  contextUsage: ContextUsageSource;
  log: BoundLogger;
}

/** One turn on a child-process engine. It may take several prompts: a retry, steered messages, a hook's demand. */
export class EngineModeTurn implements EngineTurn {
  readonly output: AsyncIterable<EngineOutput> = this.#read();
  readonly steering: EngineSteering;
  readonly contextUsage: ContextUsageSource;
  readonly #request: TurnRequest;
  readonly #deps: TurnDeps;
  readonly #queue = new AsyncInputQueue<EngineOutput | Promise<EngineOutput>>();
  readonly #abort = new AbortController();
  readonly #inbox = new SteeringInbox();
  readonly #projection: EngineTurnProjection;
  readonly #toolCalls = new Set<Promise<unknown>>();
  /** The calls that the engine has announced and not yet ended. */
  readonly #openCallIds = new Set<string>();
  /** The steered message that travels with a call's result. */
  readonly #carried = new Map<string, string>();
  readonly #done: Promise<void>;
  #runtime: EngineRuntime;
  #promptEnd: Promise<void> = Promise.resolve();
  #channelFailure: EngineFailure | undefined;
  #hasCalledTools = false;
  #isCompacting = false;
  #lastText = '';

  constructor(request: TurnRequest, deps: TurnDeps) {
    const { runtime } = request;
    this.#request = request;
    this.#deps = deps;
    this.#runtime = runtime;
    this.contextUsage = request.contextUsage;
    this.#projection = new EngineTurnProjection(
      { ...request, getRuntime: () => this.#runtime },
      deps,
    );
    this.steering = {
      session: { sessionId: runtime.scope.hostSessionId, cwd: runtime.cwd },
      getSkillNames: () => this.#runtime.tools.skillNames,
      getPluginNames: () => this.#runtime.tools.pluginNames,
      addDirectories: (directories) => this.#addDirectories(directories),
      // The message may travel with a tool result, where no engine looks for commands.
      send: (message, outcome) =>
        this.#inbox.add(
          rewriteUserText(message, (said) => request.compileCommand?.(said)),
          outcome,
        ),
    };
    this.#done = this.#run();
  }

  async stop(): Promise<boolean> {
    this.#abort.abort();
    try {
      await withDeadline(stopTimeoutMs, () => this.#done);
      return true;
    } catch {
      const isStopped = await this.#request.killRuntime();
      this.#queue.close();
      return isStopped;
    }
  }

  /** The host's tools do the file work, so an engine that cannot be told of the directories loses nothing. */
  async #addDirectories(directories: readonly string[]): Promise<void> {
    if (directories.length === 0) return;
    await this.#runtime.tools.addDirectories(directories);
    await addEngineSessionDirectories(this.#request.key.subChatId, directories, {
      getEngineSession: () => this.#runtime.session,
      getActiveEngineSessionScope: () => this.#runtime.scope,
    });
  }

  async *#read(): AsyncGenerator<EngineOutput> {
    for await (const output of this.#queue) yield await output;
  }

  /** Never rejects: a failure ends the output instead. */
  async #run(): Promise<void> {
    const { release } = this.#deps.sidecar.activateTurnGeneration(this.#request.key);
    const { signal } = this.#abort;
    try {
      const end = await this.#converse()
        .catch((error: unknown) => {
          if (signal.aborted) return cancelled;
          throw error;
        })
        // After a stop the engine no longer confirms the results that it has been given.
        .finally(() => [...this.#carried.values()].forEach((id) => this.#markSteered(id)));
      // Nobody stopped the turn, so its runtime was closed under it and the answer has been cut off.
      if (end.stopReason === 'cancelled' && !end.failure && !signal.aborted) {
        throw new AgentRuntimeExitedError();
      }
      const failure = this.#channelFailure ?? (signal.aborted ? undefined : end.failure);
      this.#push({ type: 'usage', usage: extractTaskMetricsUsage(end) });
      this.#emit(this.#projection.finish({ ...(signal.aborted ? cancelled : end), failure }));
      this.#queue.close();
    } catch (error) {
      this.#queue.fail(error);
    } finally {
      this.#inbox.close(signal.aborted);
      release();
      this.#request.onEnd(this.#runtime);
    }
  }

  async #converse(): Promise<RunEnd> {
    const { message } = this.#request;
    if (message && /^\/compact(?:\s|$)/.test(splitUserMessage(message).text))
      return this.#compact();
    const input = message ? await this.#toPrompt(message) : { text: '' };
    const hadOwnHistory = !this.#runtime.needsHistory;
    let end = await this.#send(input);
    // Repeating a turn that has already used tools would repeat their effects.
    if (message && end.failure?.kind === 'context-window-exceeded' && !this.#hasCalledTools) {
      end = (await this.#retryWithLessContext(input, hadOwnHistory)) ?? end;
    }
    for (let hookRounds = 0, cutAnswers = 0; !end.failure && !this.#abort.signal.aborted;) {
      if (end.stopReason === 'max_tokens') {
        if (++cutAnswers > maxContinuations) return { ...end, failure: cutAnswer() };
        const note = 'Your answer reached its greatest length. Go on where it stopped.';
        end = await this.#send({ text: asReminder(note) });
        continue;
      }
      cutAnswers = 0;
      const steered = await this.#inbox.take();
      if (steered) {
        const next = await this.#toPrompt(steered);
        this.#markSteered(steered.uuid);
        end = await this.#send(next);
        continue;
      }
      const demand = hookRounds < maxStopHookRounds && (await this.#runStopHooks(hookRounds++ > 0));
      if (!demand) break;
      end = await this.#send({ text: asReminder(demand) });
    }
    return end;
  }

  async #compact(): Promise<RunEnd> {
    this.#isCompacting = true;
    this.#emit(this.#projection.beginManualCompaction());
    // A new session will get a history that is already cut to size.
    return this.#runtime.needsHistory
      ? { stopReason: 'end_turn' }
      : this.#prompt({ text: '/compact' });
  }

  async #retryWithLessContext(
    input: EnginePromptInput,
    canReduce: boolean,
  ): Promise<RunEnd | undefined> {
    const { log, recreateRuntime } = this.#request;
    const harness = this.#runtime.session.engineId;
    if (!canReduce) {
      log.info('Skipped context limit retry because host context was not reduced', { harness });
      return undefined;
    }
    try {
      this.#runtime = await recreateRuntime();
    } catch (error) {
      log.warn('Context limit retry preparation failed', { harness, errorName: errorName(error) });
      return undefined;
    }
    log.info('Retrying the turn', { attempt: 'compaction-retry', launchKind: 'recreate' });
    this.#request.onContextRetry?.();
    return this.#send(input);
  }

  async #runStopHooks(isActive: boolean): Promise<string | undefined> {
    const event = { stop_hook_active: isActive, last_assistant_message: this.#lastText };
    const { hooks } = this.#runtime.tools;
    return (await hooks.run({ hook_event_name: 'Stop', ...event }, this.#abort.signal)).blocked;
  }

  #toPrompt(message: SdkUserMessage): Promise<EnginePromptInput> {
    const { chatId, model } = this.#runtime;
    return toEnginePrompt(message, {
      supportsImages: model.supportsImages,
      storeImage: async ({ data: base64Data, mimeType }) => {
        const asset = {
          chatId,
          assetId: 'input',
          mediaType: 'image',
          mimeType,
          base64Data,
        } as const;
        return (await this.#deps.mediaStore.persist(asset)).path;
      },
    });
  }

  /** Sends the input together with the history and the reminders that the session is owed. */
  async #send(input: EnginePromptInput): Promise<RunEnd> {
    const runtime = this.#runtime;
    this.#abort.signal.throwIfAborted();
    const history = this.#request.onSessionPromptStarting(runtime, input.text);
    const directories = runtime.tools.takeDirectoryReminder() ?? '';
    const notes = [history, ...runtime.reminders.splice(0), directories]
      .filter(Boolean)
      .map(asReminder);
    runtime.needsHistory = false;
    const end = await this.#prompt({ ...input, text: [...notes, input.text].join('\n') });
    if (!end.failure) runtime.binding?.confirm();
    return end;
  }

  async #prompt(input: EnginePromptInput): Promise<RunEnd> {
    const { signal } = this.#abort;
    const { session } = this.#runtime;
    // What the engine said before a stop may not have been read yet, so this lasts until the prompt has ended.
    const unsubscribe = session.subscribe((event, scope) => this.#onEvent(event, scope));
    const endToolCalls = this.#acceptToolCalls(this.#runtime);
    // Tool calls are aborted at once, without waiting for the engine to confirm the stop.
    signal.addEventListener('abort', endToolCalls, { once: true });
    try {
      const { key, turnId } = this.#request;
      const turn = { conversationId: key.subChatId, turnId };
      const { traceparent } = agentTraceService.findTrace(turn) ?? {};
      const prompt = session.prompt(input, { signal, traceparent });
      this.#promptEnd = prompt.then(
        () => {},
        () => {},
      );
      return await prompt;
    } finally {
      signal.removeEventListener('abort', endToolCalls);
      endToolCalls();
      unsubscribe();
      await Promise.allSettled(this.#toolCalls);
    }
  }

  #acceptToolCalls(runtime: EngineRuntime): Dispose {
    const { host } = this.#deps;
    const turn = { runtimeId: runtime.lease.runtimeId, turnId: this.#request.turnId };
    host.beginTurn(turn);
    runtime.onToolCall = (call) => {
      const running = this.#callTool(call).finally(() => this.#toolCalls.delete(running));
      this.#toolCalls.add(running);
      return running;
    };
    return () => {
      runtime.onToolCall = undefined;
      host.closeTurn(turn);
    };
  }

  async #callTool(call: EngineToolCall): Promise<CallToolResult> {
    this.#hasCalledTools = true;
    const turn = { runtime: this.#runtime, key: this.#request.key };
    const { result, announcedId, endsTurn } = await runEngineToolCall(call, turn, this.#deps);
    // With the result of a stopped call, an engine that has not heard of the stop yet would ask the model again.
    if (this.#abort.signal.aborted) {
      await withDeadline(resultDelayMs, () => this.#promptEnd).catch(() => {});
      return result;
    }
    if (endsTurn) {
      if (announcedId) this.#emit(this.#projection.endToolCall(announcedId));
      this.#abort.abort();
      return result;
    }
    // A steered message starts a new answer, so no other call may be left open in the old one.
    const steered = announcedId && this.#openCallIds.size === 1 && (await this.#inbox.takeText());
    if (!steered) return result;
    this.#carried.set(announcedId, steered.uuid);
    const text = asReminder(`While you were working, the user wrote:\n${steered.text}`);
    return { ...result, content: [...result.content, { type: 'text', text }] };
  }

  #onEvent(event: EngineEvent, scope: EngineEventScope): void {
    try {
      if (event.type === 'UsageUpdate' && scope.kind === 'root')
        noteContextUsage(this.#runtime, event);
      // The turn decides about its end, because another prompt may follow this one.
      if (event.type === 'RunFinished' || event.type === 'RunError' || this.#isCompacting) return;
      if (event.type === 'TextStart') this.#lastText = '';
      if (event.type === 'TextDelta') this.#lastText += event.delta;
      if (event.type === 'ToolCallStart') this.#openCallIds.add(event.toolCallId);
      this.#emit(this.#projection.project(event, scope));
      if (event.type !== 'ToolCallResult' && event.type !== 'ToolCallCancelled') return;
      this.#openCallIds.delete(event.toolCallId);
      const steered = this.#carried.get(event.toolCallId);
      if (steered) this.#markSteered(steered);
      this.#carried.delete(event.toolCallId);
    } catch (error) {
      this.#onChannelFailure(event.type, error);
    }
  }

  #onChannelFailure(eventType: string, error: unknown): void {
    const code = 'projection-failed';
    const fields = {
      engine: this.#runtime.session.engineId,
      code,
      eventType,
      errorName: errorName(error),
    };
    if (auxiliaryEventTypes.has(eventType)) {
      this.#request.log.warn('Engine auxiliary event processing failed', fields);
    } else if (!this.#channelFailure) {
      const message = 'Engine runtime event channel failed';
      this.#request.log.warn(message, fields);
      this.#channelFailure = createChannelFailure(message, code);
      this.#abort.abort();
    }
  }

  #markSteered(messageId: string): void {
    this.#emit(this.#projection.closeStreams());
    this.#inbox.markDelivered(messageId);
    this.#push({ type: 'steer-boundary', messageId });
  }

  #emit(events: SessionEvent[] | Promise<SessionEvent[]>): void {
    if (!Array.isArray(events)) this.#push(events.then((all) => ({ type: 'events', events: all })));
    else if (events.length > 0) this.#push({ type: 'events', events });
  }

  #push(output: EngineOutput | Promise<EngineOutput>): void {
    if (!this.#queue.isClosed) this.#queue.push(output);
  }
}
