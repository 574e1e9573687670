import { randomUUID } from 'node:crypto';
import { DisposableStore } from '#shared/async/disposable.ts';
import { describeNow } from '#shared/current-time.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import type { SdkCommandLifecycle, SdkMessage } from '#shared/model-api/sdk-messages.ts';
import { AgentLoop, type AgentRun, overheadOf } from './agent-loop.ts';
import { ContextMeter } from './context-meter.ts';
import { type ContextUsage, describeContext } from './context-usage.ts';
import { HookRunner } from './hooks.ts';
import { ModelClient } from './model/model-client.ts';
import { failureReason } from './model/model-failure.ts';
import { ModelLimits } from './model/model-limits.ts';
import { toBlocks } from './model/request.ts';
import type { AgentDefinition, ModelSettings, PromptMessage, QueryOptions } from './options.ts';
import { expandPluginCommand, textOf } from './plugin-commands.ts';
import { asReminder, splitReminders } from './reminder.ts';
import { type PluginReload, SessionTools } from './session-tools.ts';
import {
  MemoryConversation,
  interruptedCallText,
  interruptedResults,
  stoppedCallText,
} from './session/conversation.ts';
import { OutputStore, toolOutputDirectory } from './session/output-store.ts';
import { AgentRuntimeError, INVALID_SESSION_EXIT_CODE } from './session/runtime-error.ts';
import { mainSessionTranscriptPath } from './session/transcript-paths.ts';
import { Transcript } from './session/transcript.ts';
import { ToolRunner } from './tool-runner.ts';
import type { AgentRequest } from './tools/agent.ts';
import { type BackgroundTask, BackgroundTasks } from './tools/background-tasks.ts';
import { FileAccess } from './tools/file-access.ts';
import { type ToolCall, type ToolOutput, TurnStopped } from './tools/tool.ts';
import { type TurnEnd, endOf, nothingToCompact } from './turn-result.ts';

export interface InitializationResult extends PluginReload {
  session_id: string;
  tools: string[];
}

export interface TurnInput {
  message: PromptMessage;
  signal: AbortSignal;
  /** Returns and removes the messages that have arrived for the running turn. */
  takeWaiting: () => PromptMessage[];
}

/** Owns the transcript, tools, hooks and agent loop of one open conversation. */
export class AgentSession {
  readonly #options: QueryOptions;
  readonly #emit: (message: SdkMessage) => void;
  readonly #file: string;
  readonly #files: FileAccess;
  readonly #outputs: OutputStore;
  readonly #tasks: BackgroundTasks;
  readonly #tools: SessionTools;
  readonly #hooks: HookRunner;
  readonly #loop: AgentLoop;
  readonly #limits = new ModelLimits();
  readonly #meter = new ContextMeter();
  /** These reminders are added to the next user message. */
  #waitingReminders: string[] = [];
  #transcript: Transcript | undefined;
  /** Aborted if the user has stopped the last turn. */
  #lastTurn: AbortSignal | undefined;

  constructor(
    options: QueryOptions,
    events: { emit: (message: SdkMessage) => void; onTaskEnd: (task: BackgroundTask) => void },
  ) {
    const { sessionId, cwd, temporaryDirectory, hooks = {}, log = silentLogger } = options;
    this.#options = options;
    this.#emit = events.emit;
    // The path is resolved now, because it depends on the caller's async context.
    this.#file = mainSessionTranscriptPath(cwd, sessionId);
    this.#files = new FileAccess(cwd, options);
    this.#outputs = new OutputStore(toolOutputDirectory(temporaryDirectory, cwd, sessionId));
    this.#tasks = new BackgroundTasks({
      outputs: this.#outputs,
      onStart: ({ id }) => events.emit({ type: 'system', subtype: 'task_started', task_id: id }),
      onEnd: events.onTaskEnd,
    });
    this.#tools = new SessionTools({
      options,
      files: this.#files,
      outputs: this.#outputs,
      tasks: this.#tasks,
      startAgent: (request, call) => this.#runSubAgent(request, call),
    });
    this.#hooks = new HookRunner({
      hooks,
      session: () => ({
        session_id: sessionId,
        cwd,
        model: options.model().id,
        permission_mode: options.permissionMode?.(),
      }),
      log,
    });
    this.#loop = new AgentLoop({
      client: new ModelClient({
        transport: options.transport,
        limits: options.requestLimits,
        headers: async (turnId) => (await options.auth?.({ sessionId, turnId })) ?? {},
        onRequest: (turnId) => options.onModelRequest?.({ turnId }),
        onRetry: (retry) => {
          const { kind, reason } = retry.failure;
          log.info('Retrying the model request', { kind, reason });
          options.onModelRetry?.(retry);
        },
      }),
      limits: this.#limits,
      runner: new ToolRunner({
        hooks: this.#hooks,
        outputs: this.#outputs,
        canUseTool: options.canUseTool,
        aroundToolRun: options.aroundToolRun,
      }),
      hooks: this.#hooks,
      emit: events.emit,
    });
  }

  async open(signal: AbortSignal): Promise<InitializationResult> {
    const { sessionId, cwd, resume = false, additionalDirectories = [] } = this.#options;
    if (!(await this.#files.allow(cwd))) throw new CodedError('WORKING_DIRECTORY_MISSING');
    await this.addDirectories(additionalDirectories);
    await this.#files.allowReading(this.#outputs.directory);
    try {
      this.#transcript = await Transcript.open(this.#file, { sessionId, cwd, mustExist: resume });
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
      throw new AgentRuntimeError(INVALID_SESSION_EXIT_CODE, { cause: error });
    }
    const loaded = await this.#tools.load();
    const source = resume ? 'resume' : 'startup';
    const started = await this.#hooks.run({ hook_event_name: 'SessionStart', source }, signal);
    this.#waitingReminders = started.context.map(asReminder);
    const tools = this.#tools.forMainAgent().map((tool) => tool.name);
    return { session_id: sessionId, tools, ...loaded };
  }

  async runTurn({ message, ...input }: TurnInput): Promise<TurnEnd> {
    const transcript = this.#openTranscript();
    const turn = { ...input, message: expandPluginCommand(message, this.#tools.commands) };
    const { said, reminders } = splitReminders(textOf(turn.message));
    const run = this.#mainRun(turn, said);
    const reason = this.#lastTurn?.aborted ? stoppedCallText : interruptedCallText;
    const results = interruptedResults(transcript.messages, reason);
    this.#lastTurn = input.signal;
    if (results)
      await transcript.append({ type: 'user', parent_tool_use_id: null, message: results });
    const compaction = /^\/compact(?:\s+([^]*))?$/.exec(said);
    if (compaction) {
      this.#waitingReminders.push(...reminders);
      return this.#compactByHand(run, compaction[1]);
    }
    const content = [
      ...toBlocks(turn.message.message.content),
      ...this.#waitingReminders.splice(0).map((text) => ({ type: 'text' as const, text })),
    ];
    await transcript.append({ ...turn.message, message: { role: 'user', content } });
    return endOf(await this.#loop.run(run));
  }

  /** Removes the message and everything after it. Returns the same as `Transcript.rewind`. */
  async rewind(userMessageId: string): Promise<string | null | undefined> {
    this.#meter.reset();
    return this.#openTranscript().rewind(userMessageId);
  }

  contextUsage(): ContextUsage {
    const system = this.#systemPrompt ?? '';
    const tools = this.#tools.forMainAgent();
    const readOverhead = () => overheadOf({ system, tools: () => tools });
    const { agents, skills } = this.#tools;
    return describeContext({
      total: this.#meter.measure(this.#openTranscript().messages, readOverhead),
      model: this.#limits.apply(this.#options.model()),
      system,
      tools,
      agents,
      skills,
    });
  }

  async addDirectories(paths: string[]): Promise<{
    added: string[];
    failed: { path: string; error: string }[];
    directories: string[];
  }> {
    const added: string[] = [];
    const failed: { path: string; error: string }[] = [];
    for (const path of paths) {
      if (await this.#files.allow(path)) added.push(path);
      else failed.push({ path, error: 'There is no such directory' });
    }
    return { added, failed, directories: this.#files.directories };
  }

  reloadPlugins(): Promise<PluginReload> {
    return this.#tools.load();
  }

  takeOverTasks(detached: BackgroundTasks): void {
    this.#tasks.takeOver(detached);
  }

  /** Lets the background tasks outlive the session. */
  detachTasks(): BackgroundTasks {
    return this.#tasks.detach();
  }

  /** Stops everything that is still running, starting with the background tasks unless they are detached. */
  async close(): Promise<void> {
    const opened = new DisposableStore();
    opened.add(() => this.#transcript?.close());
    opened.add(() => this.#tools.close());
    opened.add(async () => {
      const event = { hook_event_name: 'SessionEnd', reason: 'closed' } as const;
      await this.#hooks.run(event, new AbortController().signal);
    });
    if (!this.#tasks.isDetached) opened.add(() => this.#tasks.stopAll());
    await opened.dispose();
  }

  get #systemPrompt(): string | undefined {
    return this.#tools.mainAgent?.prompt ?? this.#options.systemPrompt;
  }

  #mainRun({ message, signal, takeWaiting }: TurnInput, request: string): AgentRun {
    const run: AgentRun = {
      conversation: this.#openTranscript(),
      meter: this.#meter,
      model: this.#options.model(),
      system: this.#systemPrompt,
      tools: () => this.#tools.forMainAgent(),
      requests: [request],
      signal,
      parentToolUseId: null,
      turnId: message.request_set_id,
      maxTurns: this.#options.maxTurns,
      join: async () => {
        // A stopped turn leaves its waiting messages unread, so that the host learns that nobody answers them.
        signal.throwIfAborted();
        let hasJoined = false;
        for (const joining of takeWaiting())
          hasJoined = (await this.#join(joining, run)) || hasJoined;
        return hasJoined;
      },
    };
    return run;
  }

  /** Returns false if the host has withdrawn the message. */
  async #join(original: PromptMessage, { requests }: AgentRun): Promise<boolean> {
    const { uuid, steering } = original;
    const report = (state: SdkCommandLifecycle['state']): void => {
      if (steering && uuid) this.#emit({ type: 'command_lifecycle', command_uuid: uuid, state });
    };
    const { claimSteering } = this.#options;
    if (steering && uuid && claimSteering && !(await claimSteering(uuid))) {
      report('cancelled');
      return false;
    }
    const message = expandPluginCommand(original, this.#tools.commands);
    if (steering) requests.push(splitReminders(textOf(message)).said);
    await this.#openTranscript().append(message);
    report('started');
    report('completed');
    return true;
  }

  async #compactByHand(run: AgentRun, focus: string | undefined): Promise<TurnEnd> {
    const { conversation, meter } = run;
    if (conversation.messages.length < 2) return nothingToCompact;
    const before = meter.measure(conversation.messages, () => overheadOf(run));
    const id = randomUUID();
    this.#emit({ type: 'system', subtype: 'compaction', compaction_id: id, status: 'in-progress' });
    const result = await this.#loop.compact({ ...run, requests: [] }, focus);
    const after = meter.measure(conversation.messages, () => overheadOf(run));
    const usage = { input_tokens: before, output_tokens: after };
    return { subtype: 'success', is_error: false, num_turns: 1, result, usage };
  }

  async #runSubAgent({ definition, prompt }: AgentRequest, call: ToolCall): Promise<ToolOutput> {
    const conversation = new MemoryConversation();
    // The system prompt speaks of the tools with which the main agent serves the user.
    const situation = asReminder(
      `It is ${describeNow()}. Another agent has given you this work and reads your answer. ` +
        'It alone shows results to the user and keeps the memory.',
    );
    conversation.messages.push({ role: 'user', content: `${prompt}\n\n${situation}` });
    try {
      const outcome = await this.#loop.run({
        conversation,
        meter: new ContextMeter(),
        model: await this.#modelOf(definition),
        system: definition?.prompt ?? this.#systemPrompt,
        tools: this.#tools.forSubAgent(definition),
        requests: [prompt.trim()],
        signal: call.signal,
        parentToolUseId: call.id,
        maxTurns: definition?.maxTurns,
      });
      if (outcome.end === 'stopped') throw new TurnStopped(outcome.text);
      if (outcome.end === 'completed') return { content: outcome.text };
      return { content: `${outcome.text}\n[The agent had to stop before it was done.]` };
    } catch (error) {
      if (error instanceof TurnStopped) throw error;
      throw new Error(failureReason(error), { cause: error });
    }
  }

  async #modelOf(definition: AgentDefinition | undefined): Promise<ModelSettings> {
    const { model, resolveAgentModel } = this.#options;
    const name = definition?.model ?? 'inherit';
    if (name === 'inherit') return model();
    const resolved = await resolveAgentModel?.(name);
    if (resolved) return resolved;
    // The name refers to a model of the gateway, which the user's own server does not have.
    return model().ownKey ? model() : { ...model(), id: name };
  }

  #openTranscript(): Transcript {
    if (!this.#transcript) throw new CodedError('SESSION_NOT_OPEN');
    return this.#transcript;
  }
}
