import { randomUUID } from 'node:crypto';
import { completeName } from '#shared/mcp/similar-names.ts';
import { convertToolInput } from '#shared/mcp/tool-input.ts';
import type { ContentBlock, ModelUsage } from '#shared/model-api/messages.ts';
import type { SdkMessage, SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import {
  findTodoList,
  fullShare,
  listSaid,
  listUnseenImages,
  splitUnanswered,
  summarise,
  summaryMessage,
} from './compaction.ts';
import { type ContextMeter, estimateText } from './context-meter.ts';
import { type HookRunner, maxStopHookRounds } from './hooks.ts';
import { AnswerBuilder, type ModelAnswer } from './model/answer-builder.ts';
import type { ModelClient } from './model/model-client.ts';
import {
  ModelFailure,
  cutAnswerFailure,
  failedCallsFailure,
  failureReason,
  isContextFailure,
  overflowFailure,
  repeatedLooksFailure,
} from './model/model-failure.ts';
import { type ModelLimits, fitOutput } from './model/model-limits.ts';
import { type ConversationMessage, buildRequest, toBlocks } from './model/request.ts';
import type { ModelSettings } from './options.ts';
import type { AnswerMessage, Conversation } from './session/conversation.ts';
import { resultLimitFor } from './session/output-store.ts';
import { textOf } from './plugin-commands.ts';
import { asReminder } from './reminder.ts';
import { requestSummary } from './summary-request.ts';
import type { ToolRunner } from './tool-runner.ts';
import type { Tool } from './tools/tool.ts';

/** Describes one run of the main agent or of a sub-agent. */
export interface AgentRun {
  conversation: Conversation;
  meter: ContextMeter;
  model: ModelSettings;
  system: string | undefined;
  /** Returns the current tools. It is called before each step, because MCP servers can change their tools. */
  tools: () => Tool[];
  /** What the user has asked for in this run, in order: the message that started it, and those that joined it. */
  requests: string[];
  signal: AbortSignal;
  parentToolUseId: string | null;
  turnId?: string;
  maxTurns?: number;
  /** Appends the messages that arrived during the turn. Returns false if there were none. */
  join?: () => Promise<boolean>;
}

export interface AgentOutcome {
  end: 'completed' | 'max-turns' | 'stopped';
  text: string;
  stopReason: string | null;
  steps: number;
  usage: ModelUsage;
}

const partialInterval = 250;
const maxContinuations = 3;
/** Some models repeat a call that cannot succeed until somebody stops them, and each request costs money. */
const maxFailedSteps = 50;
/** Nobody is asked about these calls. Those that can wait for something, such as commands, may well be repeated. */
const lookingTools = new Set(['Read', 'Glob', 'Grep']);
const maxRepeatedLooks = 100;
const repetitionHint =
  'You have now made the same call three times, and nothing has changed. Use what it returned, and go on with the task.';
/** A history below this share of the context window is not worth summarising, however large the tools are. */
const minHistoryShare = 0.1;
const minSummaryTokens = 2000;

/** Alternates between model requests and tool calls until the model calls no more tools. */
export class AgentLoop {
  readonly #client: ModelClient;
  readonly #limits: ModelLimits;
  readonly #runner: ToolRunner;
  readonly #hooks: HookRunner;
  readonly #emit: (message: SdkMessage) => void;
  /** The ids of the calls in all conversations of the session. */
  readonly #callIds = new Set<string>();

  constructor(options: {
    client: ModelClient;
    limits: ModelLimits;
    runner: ToolRunner;
    hooks: HookRunner;
    emit: (message: SdkMessage) => void;
  }) {
    this.#client = options.client;
    this.#limits = options.limits;
    this.#runner = options.runner;
    this.#hooks = options.hooks;
    this.#emit = options.emit;
  }

  async run(run: AgentRun): Promise<AgentOutcome> {
    const history = run.conversation.messages.flatMap(({ content }) => toBlocks(content));
    for (const block of history) if (block.type === 'tool_use') this.#callIds.add(block.id);
    const usage: ModelUsage = {};
    let cutAnswers = 0;
    let failedSteps = 0;
    let repeatedLooks = 0;
    let lastLook = '';
    /** The text of the cut answers that the next one goes on from. */
    let begun = '';
    let stopHookRounds = 0;
    for (let steps = 1; ; steps++) {
      const { builder, begun: beforeBreak } = await this.#step(run);
      const { answer, brokenCalls } = builder;
      addUsage(usage, answer.usage);
      const text = answer.content.reduce(
        (before, block) => (block.type === 'text' ? before + block.text : before),
        begun + beforeBreak,
      );
      begun = '';
      const outcome = { text, stopReason: answer.stop_reason, steps, usage };
      if (answer.stop_reason === 'refusal') {
        throw new ModelFailure('content-policy', 'The model declined to answer');
      }

      const isWindowFull = answer.stop_reason === 'model_context_window_exceeded';
      const isCut = isWindowFull || answer.stop_reason === 'max_tokens';
      cutAnswers = isCut ? cutAnswers + 1 : 0;
      if (cutAnswers > maxContinuations) throw cutAnswerFailure(isWindowFull);

      const calls = answer.content.filter((block) => block.type === 'tool_use');
      if (calls.length > 0) {
        const { haveFailed, contents, stopped } = await this.#runner.run(calls, {
          tools: run.tools(),
          brokenCalls,
          resultLimit: resultLimitFor(this.#modelOf(run).contextWindow, calls.length),
          signal: run.signal,
          parentToolUseId: run.parentToolUseId,
          deliver: (result) =>
            this.#deliver(run, { ...result, parent_tool_use_id: run.parentToolUseId }),
        });
        if (stopped !== undefined) return { ...outcome, end: 'stopped', text: stopped };
        if (steps === run.maxTurns) return { ...outcome, end: 'max-turns' };
        failedSteps = haveFailed ? failedSteps + 1 : 0;
        if (failedSteps === maxFailedSteps) throw failedCallsFailure();
        const isLook = calls.every(({ name }) => lookingTools.has(name));
        const look = isLook ? JSON.stringify([calls.map(({ input }) => input), contents]) : '';
        repeatedLooks = isLook && look === lastLook ? repeatedLooks + 1 : 0;
        if (repeatedLooks === maxRepeatedLooks) throw repeatedLooksFailure();
        if (repeatedLooks === 2) await this.#appendSynthetic(run, asReminder(repetitionHint));
        lastLook = look;
        await run.join?.();
        continue;
      }

      if (isWindowFull && !(await this.#compactInTurn(run))) throw cutAnswerFailure(true);
      if (await run.join?.()) continue;
      if (isCut) {
        begun = text;
        await this.#appendSynthetic(
          run,
          asReminder('Your answer reached its greatest length. Go on where it stopped.'),
        );
        continue;
      }
      const objection =
        stopHookRounds < maxStopHookRounds
          ? await this.#runStopHooks(run, text, stopHookRounds++ > 0)
          : undefined;
      if (objection === undefined) return { ...outcome, end: 'completed' };
      await this.#appendSynthetic(run, asReminder(objection));
    }
  }

  /** Replaces the history with a summary and returns that summary. */
  async compact(run: AgentRun, focus = ''): Promise<string> {
    const { conversation, parentToolUseId, signal } = run;
    const { history, unanswered } = splitUnanswered(conversation.messages);
    const model = this.#modelOf(run);
    const room = fitOutput(model, sizeOf(run)).maxOutputTokens;
    const summary = await summarise(history, {
      ask: (messages, isStandalone) => this.#askForSummary(run, messages, isStandalone),
      contextWindow: model.contextWindow,
      fitsAtOnce: room >= Math.min(model.maxOutputTokens, minSummaryTokens),
      focus,
    });
    const event = { hook_event_name: 'SessionStart', source: 'compact' } as const;
    const { context } = await this.#hooks.run(event, signal);
    const kept = unanswered ? textOf({ message: unanswered }) : '';
    const said = new Set([...listSaid(history), ...run.requests]);
    const requests = [...said].filter((request) => !kept.includes(request));
    const todoList = findTodoList(history);
    const unseen = listUnseenImages(history, model.contextWindow);
    const isWorking = run.requests.some((request) => !kept.includes(request));
    await conversation.startOver(
      summaryMessage(summary, { parentToolUseId, requests, todoList, isWorking, context }),
    );
    if (unseen.length > 0) await this.#appendSynthetic(run, unseen);
    if (unanswered) await this.#appendSynthetic(run, unanswered.content);
    run.meter.reset();
    return summary;
  }

  /**
   * Compacts and reports the progress. Returns false on failure instead of throwing, because the step may still
   * fit.
   */
  async #compactInTurn(run: AgentRun): Promise<boolean> {
    if (splitUnanswered(run.conversation.messages).history.length === 0) return false;
    const id = randomUUID();
    const report = (
      status: 'in-progress' | 'completed' | 'failed' | 'cancelled',
      rest = {},
    ): void => {
      // The user does not see a sub-agent's history, so its compaction is not reported.
      if (run.parentToolUseId !== null) return;
      this.#emit({ type: 'system', subtype: 'compaction', compaction_id: id, status, ...rest });
    };
    report('in-progress');
    try {
      report('completed', { summary: await this.compact(run) });
      return true;
    } catch (error) {
      report(run.signal.aborted ? 'cancelled' : 'failed', { error: failureReason(error) });
      run.signal.throwIfAborted();
      return false;
    }
  }

  /**
   * Gets the next answer. Compacts first if the context is full, or when the server says that it is. If the connection
   * breaks off in the middle, the model goes on from there, and `begun` holds the text up to that point.
   */
  async #step(run: AgentRun): Promise<{ builder: AnswerBuilder; begun: string }> {
    let isCompacted = false;
    let begun = '';
    let breaks = 0;
    for (;;) {
      if (!isCompacted && this.#isContextFull(run)) {
        const size = sizeOf(run);
        isCompacted = await this.#compactInTurn(run);
        if (isCompacted) run.meter.expectBelow(size);
      }
      const builder = new AnswerBuilder();
      try {
        await this.#ask(run, builder);
        return { builder, begun };
      } catch (error) {
        if (error instanceof ModelFailure && this.#limits.learn(run.model, error)) continue;
        if (error instanceof ModelFailure && error.isTransient && builder.hasOutput) {
          const { signal } = run;
          await this.#client.waitForRetry(error, ++breaks, { model: this.#modelOf(run), signal });
          await this.#noteBreak(run, builder);
          begun += builder.partialText;
          continue;
        }
        if (!isContextFailure(error)) throw error;
        if (isCompacted || !(await this.#compactInTurn(run))) {
          throw overflowFailure(error, this.#modelOf(run).ownKey?.language);
        }
        isCompacted = true;
      }
    }
  }

  #isContextFull(run: AgentRun): boolean {
    const { contextWindow } = this.#modelOf(run);
    const size = sizeOf(run);
    if (size <= contextWindow * fullShare) return false;
    return size - overheadOf(run) > contextWindow * minHistoryShare;
  }

  #modelOf(run: AgentRun): ModelSettings {
    return this.#limits.apply(run.model);
  }

  /** Tells the model to go on after a break. The calls that it had begun were not made, and the user sees that. */
  async #noteBreak(run: AgentRun, builder: AnswerBuilder): Promise<void> {
    const content = builder.callIds.map((id) => ({
      type: 'tool_result' as const,
      tool_use_id: id,
      is_error: true,
      content: 'The connection broke off before the call was complete.',
    }));
    if (content.length > 0) {
      const { parentToolUseId: parent_tool_use_id } = run;
      this.#emit({ type: 'user', parent_tool_use_id, message: { role: 'user', content } });
    }
    if (builder.partialText === '') return;
    const note = 'The connection broke off in the middle of your answer. Go on where it stopped.';
    await this.#appendSynthetic(run, asReminder(note));
  }

  async #ask(run: AgentRun, builder: AnswerBuilder): Promise<void> {
    const { conversation, parentToolUseId, signal, turnId } = run;
    const model = fitOutput(this.#modelOf(run), sizeOf(run));
    const uuid = randomUUID();
    const tools = run.tools();
    const request = buildRequest({
      model,
      system: run.system,
      tools,
      messages: conversation.messages,
    });
    const toolNames = tools.map(({ name }) => name);
    const saving = setInterval(() => {
      // A write error here recurs when the complete answer is saved, and is reported then.
      conversation.keepPartial?.(uuid, builder.takeNewText()).catch(() => {});
    }, partialInterval);
    try {
      for await (const event of this.#client.stream(request, { model, signal, turnId })) {
        if (event.type === 'content_block_start' && event.content_block.type === 'tool_use') {
          const call = event.content_block;
          // Everybody who sees the call, such as the rules and the user, must know the tool by its full name.
          call.name = completeName(call.name, toolNames);
          // Some servers number their calls from zero in every answer.
          if (this.#callIds.has(call.id)) call.id = randomUUID();
          this.#callIds.add(call.id);
        }
        builder.add(event);
        this.#emit({ type: 'stream_event', event, parent_tool_use_id: parentToolUseId, uuid });
      }
    } catch (error) {
      const text = builder.partialText;
      if (text !== '') {
        const { answer } = builder;
        const content = [{ type: 'text' as const, text }];
        await this.#deliver(run, this.#answerMessage(run, uuid, { ...answer, content }));
      }
      throw error;
    } finally {
      clearInterval(saving);
    }
    for (const block of builder.answer.content) {
      if (block.type !== 'tool_use') continue;
      // Here, too, everybody must see what the tool will get, and not what the model has called it.
      const tool = tools.find(({ name }) => name === block.name);
      block.input = convertToolInput(tool?.inputSchema, block.input);
    }
    await this.#deliver(run, this.#answerMessage(run, uuid, builder.answer));
    run.meter.note(builder.answer.usage, conversation.messages.length);
  }

  #answerMessage(run: AgentRun, uuid: string, answer: ModelAnswer): AnswerMessage {
    // Servers answer with their own model names, but later requests compare against the requested one.
    answer.model = run.model.id;
    return { type: 'assistant', uuid, parent_tool_use_id: run.parentToolUseId, message: answer };
  }

  async #askForSummary(
    run: AgentRun,
    messages: ConversationMessage[],
    isStandalone: boolean,
  ): Promise<string> {
    const { signal, turnId } = run;
    const model = fitOutput(this.#modelOf(run), isStandalone ? 0 : sizeOf(run));
    const system = isStandalone ? undefined : run.system;
    const request = buildRequest({
      model,
      system,
      tools: isStandalone ? [] : run.tools(),
      messages,
    });
    return requestSummary(this.#client, request, { model, signal, turnId });
  }

  async #deliver(run: AgentRun, message: SdkUserMessage | AnswerMessage): Promise<void> {
    message.uuid ??= randomUUID();
    await run.conversation.append(message);
    this.#emit(message);
  }

  /** Appends a synthetic user message, which the model reads but the user does not see. */
  async #appendSynthetic(run: AgentRun, content: string | ContentBlock[]): Promise<void> {
    await run.conversation.append({
      type: 'user',
      parent_tool_use_id: run.parentToolUseId,
      isSynthetic: true,
      message: { role: 'user', content },
    });
  }

  /** Runs the Stop hooks and returns their reason why the model must continue, if any. */
  async #runStopHooks(run: AgentRun, text: string, isActive: boolean): Promise<string | undefined> {
    if (run.parentToolUseId !== null) return undefined;
    const verdict = await this.#hooks.run(
      { hook_event_name: 'Stop', stop_hook_active: isActive, last_assistant_message: text },
      run.signal,
    );
    return verdict.blocked;
  }
}

export function overheadOf({ system = '', tools }: Pick<AgentRun, 'system' | 'tools'>): number {
  const texts = tools().map((tool) => tool.description + JSON.stringify(tool.inputSchema));
  return estimateText(system) + estimateText(texts.join(''));
}

function sizeOf(run: AgentRun): number {
  return run.meter.measure(run.conversation.messages, () => overheadOf(run));
}

function addUsage(total: ModelUsage, usage: ModelUsage): void {
  for (const [name, value] of Object.entries(usage)) {
    if (typeof value === 'number') total[name] = Number(total[name] ?? 0) + value;
  }
}
