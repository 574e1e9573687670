import { randomUUID } from 'node:crypto';
import type { ContentBlock, ModelUsage } from '#shared/model-api/messages.ts';
import type { SdkMessage, SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import { fullShare, splitUnanswered, summarise, summaryMessage } from './compaction.ts';
import { type ContextMeter, estimateText } from './context-meter.ts';
import type { HookRunner } from './hooks.ts';
import { AnswerBuilder } from './model/answer-builder.ts';
import type { ModelClient } from './model/model-client.ts';
import { ModelFailure, failureReason } from './model/model-failure.ts';
import { type ConversationMessage, buildRequest } from './model/request.ts';
import type { ModelSettings } from './options.ts';
import type { AnswerMessage, Conversation } from './session/conversation.ts';
import { asReminder } from './reminder.ts';
import type { ToolRunner } from './tool-runner.ts';
import type { Tool } from './tools/tool.ts';

/** One agent at work on one request, be it the main agent or one that it started. */
export interface AgentRun {
  conversation: Conversation;
  meter: ContextMeter;
  model: ModelSettings;
  system: string | undefined;
  /** Read before each step: servers change their tools. */
  tools: () => Tool[];
  /** The words that started the run. */
  request: string;
  signal: AbortSignal;
  parentToolUseId: string | null;
  turnId?: string;
  maxTurns?: number;
  /** Adds what has come in meanwhile to the conversation; false when there was nothing. */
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

/** Asks the model, runs the tools it calls, and goes on until it has nothing more to call. */
export class AgentLoop {
  readonly #client: ModelClient;
  readonly #runner: ToolRunner;
  readonly #hooks: HookRunner;
  readonly #emit: (message: SdkMessage) => void;

  constructor(options: {
    client: ModelClient;
    runner: ToolRunner;
    hooks: HookRunner;
    emit: (message: SdkMessage) => void;
  }) {
    this.#client = options.client;
    this.#runner = options.runner;
    this.#hooks = options.hooks;
    this.#emit = options.emit;
  }

  async run(run: AgentRun): Promise<AgentOutcome> {
    const usage: ModelUsage = {};
    let continuations = 0;
    let isStopHookActive = false;
    for (let steps = 1; ; steps++) {
      const { answer, brokenCalls } = await this.#step(run);
      addUsage(usage, answer.usage);
      const text = answer.content
        .map((block) => (block.type === 'text' ? block.text : ''))
        .join('');
      const outcome = { text, stopReason: answer.stop_reason, steps, usage };
      if (answer.stop_reason === 'refusal') {
        throw new ModelFailure('content-policy', 'The model declined to answer');
      }

      const calls = answer.content.filter((block) => block.type === 'tool_use');
      if (calls.length > 0) {
        const stopped = await this.#runner.run(calls, {
          tools: run.tools(),
          brokenCalls,
          signal: run.signal,
          parentToolUseId: run.parentToolUseId,
          deliver: (result) =>
            this.#deliver(run, { ...result, parent_tool_use_id: run.parentToolUseId }),
        });
        if (stopped !== undefined) return { ...outcome, end: 'stopped', text: stopped };
        if (steps === run.maxTurns) return { ...outcome, end: 'max-turns' };
        await run.join?.();
        continue;
      }

      if (await run.join?.()) continue;
      if (answer.stop_reason === 'max_tokens' && continuations < maxContinuations) {
        continuations++;
        await this.#say(
          run,
          asReminder('Your answer reached its greatest length. Go on where it stopped.'),
        );
        continue;
      }
      const objection = await this.#objection(run, text, isStopHookActive);
      if (objection === undefined) return { ...outcome, end: 'completed' };
      isStopHookActive = true;
      await this.#say(run, asReminder(objection));
    }
  }

  /** Replaces the history by a summary and answers that summary. */
  async compact(run: AgentRun, wish = ''): Promise<string> {
    const { conversation, parentToolUseId, signal } = run;
    const { history, unanswered } = splitUnanswered(conversation.messages);
    const ask = (messages: ConversationMessage[]) => this.#askForText(run, messages);
    const summary = await summarise(history, ask, wish);
    const event = { hook_event_name: 'SessionStart', source: 'compact' } as const;
    const { context } = await this.#hooks.run(event, signal);
    const request = unanswered ? undefined : run.request;
    await conversation.startOver(summaryMessage(summary, { parentToolUseId, request, context }));
    if (unanswered) await this.#say(run, unanswered.content);
    run.meter.reset();
    return summary;
  }

  /** A summary that fails is no reason to stop the work: there may be room enough for this step. */
  async #compactInTurn(run: AgentRun): Promise<boolean> {
    const id = randomUUID();
    const report = (
      status: 'in-progress' | 'completed' | 'failed' | 'cancelled',
      rest = {},
    ): void => {
      // What a sub-agent remembers is nobody's business.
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

  async #step(run: AgentRun): Promise<AnswerBuilder> {
    const { conversation, meter, model } = run;
    const size = meter.measure(conversation.messages, overheadOf(run));
    if (size > model.contextWindow * fullShare && conversation.messages.length > 1) {
      await this.#compactInTurn(run);
    }
    try {
      return await this.#ask(run);
    } catch (error) {
      // Our estimate was wrong, and the server's word counts.
      const isTooLong = error instanceof ModelFailure && error.kind === 'context-window-exceeded';
      if (!isTooLong || !(await this.#compactInTurn(run))) throw error;
      return this.#ask(run);
    }
  }

  async #ask(run: AgentRun): Promise<AnswerBuilder> {
    const { conversation, model, parentToolUseId, signal } = run;
    const builder = new AnswerBuilder();
    const uuid = randomUUID();
    const request = buildRequest({
      model,
      system: run.system,
      tools: run.tools(),
      messages: conversation.messages,
    });
    const saving = setInterval(() => {
      // What fails here fails again when the whole answer is kept, and is reported then.
      conversation.keepPartial?.(uuid, builder.partialText).catch(() => {});
    }, partialInterval);
    try {
      for await (const event of this.#client.stream(request, signal, run.turnId)) {
        builder.add(event);
        this.#emit({ type: 'stream_event', event, parent_tool_use_id: parentToolUseId, uuid });
      }
    } catch (error) {
      const text = builder.partialText;
      if (text !== '') {
        builder.answer.content = [{ type: 'text', text }];
        await this.#deliver(run, this.#answerMessage(run, uuid, builder));
      }
      throw error;
    } finally {
      clearInterval(saving);
    }
    await this.#deliver(run, this.#answerMessage(run, uuid, builder));
    run.meter.note(builder.answer.usage, conversation.messages.length);
    return builder;
  }

  #answerMessage(run: AgentRun, uuid: string, { answer }: AnswerBuilder): AnswerMessage {
    // The name that was asked for: servers answer with names of their own.
    answer.model = run.model.id;
    return { type: 'assistant', uuid, parent_tool_use_id: run.parentToolUseId, message: answer };
  }

  async #askForText(run: AgentRun, messages: ConversationMessage[]): Promise<string> {
    const { model, system } = run;
    const request = buildRequest({ model, system, tools: run.tools(), messages });
    // The tools stay in the request: the history speaks of them, and the server has them cached.
    if (request.tools) request.tool_choice = { type: 'none' };
    const builder = new AnswerBuilder();
    for await (const event of this.#client.stream(request, run.signal, run.turnId))
      builder.add(event);
    const text = builder.partialText.trim();
    if (text === '') throw new ModelFailure('server-error', 'The model wrote no summary');
    return text;
  }

  async #deliver(run: AgentRun, message: SdkUserMessage | AnswerMessage): Promise<void> {
    message.uuid ??= randomUUID();
    await run.conversation.append(message);
    this.#emit(message);
  }

  /** Words of the host that the model has to answer, and nobody else has to see. */
  async #say(run: AgentRun, content: string | ContentBlock[]): Promise<void> {
    await run.conversation.append({
      type: 'user',
      parent_tool_use_id: run.parentToolUseId,
      isSynthetic: true,
      message: { role: 'user', content },
    });
  }

  /** Why the model may not stop yet. */
  async #objection(run: AgentRun, text: string, isActive: boolean): Promise<string | undefined> {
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

function addUsage(total: ModelUsage, usage: ModelUsage): void {
  for (const [name, value] of Object.entries(usage)) {
    if (typeof value === 'number') total[name] = Number(total[name] ?? 0) + value;
  }
}
