import { movedError } from '#platform/system/judged-path.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import { lazyCallToolName } from '#shared/mcp/permission-invocation.ts';
import { describeUnknown } from '#shared/mcp/similar-names.ts';
import type { ToolUseBlock } from '#shared/model-api/messages.ts';
import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import type { HookRunner } from './hooks.ts';
import type { CanUseTool } from './options.ts';
import { asReminder, escapeReminderTags } from './reminder.ts';
import type { OutputStore } from './session/output-store.ts';
import { type AroundToolRun, type Tool, type ToolOutput, TurnStopped } from './tools/tool.ts';

const maxParallel = 8;

/** Holds what the calls of one answer share, including the receiver of their results. */
export interface CallScope {
  tools: Tool[];
  /** The ids of the calls whose input arrived incomplete. */
  brokenCalls: Set<string>;
  /** The number of characters that the model reads of each result. */
  resultLimit: number;
  signal: AbortSignal;
  parentToolUseId: string | null;
  deliver: (result: Omit<SdkUserMessage, 'parent_tool_use_id'>) => Promise<void>;
}

interface CallResult extends ToolOutput {
  /** Additional context from hooks for the model. */
  context: string[];
  /** The reason to stop the whole turn. */
  stopped?: string;
}

interface CallsOutcome {
  /** Whether not one of the calls has succeeded. */
  haveFailed: boolean;
  /** What the calls have returned, in their order. */
  contents: ToolOutput['content'][];
  /** The reason to stop the whole turn. */
  stopped?: string;
}

/** Runs the tool calls of one answer: applies hooks, asks for permission, runs the tool and bounds its result. */
export class ToolRunner {
  readonly #hooks: HookRunner;
  readonly #outputs: OutputStore;
  readonly #canUseTool: CanUseTool | undefined;
  readonly #aroundToolRun: AroundToolRun;

  constructor(options: {
    hooks: HookRunner;
    outputs: OutputStore;
    canUseTool?: CanUseTool;
    aroundToolRun?: AroundToolRun;
  }) {
    this.#aroundToolRun = options.aroundToolRun ?? (({ input }, run) => run(input));
    this.#hooks = options.hooks;
    this.#outputs = options.outputs;
    this.#canUseTool = options.canUseTool;
  }

  /** Runs read-only calls in parallel and the others in order. After a stop reason, the remaining calls do not run. */
  async run(calls: ToolUseBlock[], scope: CallScope): Promise<CallsOutcome> {
    let haveFailed = true;
    const contents: ToolOutput['content'][] = [];
    for (const batch of toBatches(calls, scope.tools)) {
      scope.signal.throwIfAborted();
      // Every call must settle, even after an abort, so that nothing keeps running unnoticed.
      const settled = await Promise.allSettled(batch.map((call) => this.#runCall(call, scope)));
      const results = settled.map((call) => {
        if (call.status === 'rejected') throw call.reason;
        return call.value;
      });
      haveFailed &&= results.every(({ isError }) => isError);
      contents.push(...results.map(({ content }) => content));
      const stopped = results.find((result) => result.stopped !== undefined)?.stopped;
      if (stopped !== undefined) return { haveFailed, contents, stopped };
    }
    return { haveFailed, contents };
  }

  async #runCall(call: ToolUseBlock, scope: CallScope): Promise<CallResult> {
    const result = await this.#resultOf(call, scope);
    const { resultLimit, signal } = scope;
    const bounded = await this.#outputs.bound(call.id, result.content, resultLimit, signal);
    // Only here is the text final: hooks can replace it, and blocks have been joined.
    const content = escapeReminderTags(bounded);
    await scope.deliver({
      type: 'user',
      message: {
        role: 'user',
        content: [
          {
            type: 'tool_result',
            tool_use_id: call.id,
            content,
            ...(result.isError ? { is_error: true } : {}),
          },
          ...result.context.map((text) => ({ type: 'text' as const, text: asReminder(text) })),
        ],
      },
      tool_use_result: result.detail ?? content,
    });
    return result;
  }

  async #resultOf(call: ToolUseBlock, scope: CallScope): Promise<CallResult> {
    const { signal } = scope;
    const hookFields = { tool_name: call.name, tool_input: call.input, tool_use_id: call.id };
    const context: string[] = [];
    try {
      const tool = scope.tools.find((known) => known.name === call.name);
      if (!tool) {
        const names = scope.tools.map(({ name }) => name);
        const relay = names.find((name) => name.endsWith(lazyCallToolName));
        const hint = relay ? `. Call the tools of connected services through ${relay}` : '';
        throw new Error(describeUnknown('tool', call.name, names) + hint);
      }
      if (scope.brokenCalls.has(call.id)) {
        throw new Error(
          'The input arrived incomplete. Call again, with less at once if it is long',
        );
      }
      hookFields.tool_input = tool.parse(call.input);
      const before = await this.#hooks.run(
        { hook_event_name: 'PreToolUse', ...hookFields },
        signal,
      );
      context.push(...before.context);
      if (before.stopped !== undefined) throw new TurnStopped(before.stopped);
      if (before.blocked !== undefined) throw new Error(before.blocked);
      if (before.updatedInput) hookFields.tool_input = tool.parse(before.updatedInput);
      const { input, approvedPath } = await this.#allow(
        tool,
        hookFields.tool_input,
        call.id,
        scope,
      );
      hookFields.tool_input = input;

      const { parentToolUseId, resultLimit } = scope;
      const toolCall = { id: call.id, signal, parentToolUseId, resultLimit, approvedPath };
      const output = await this.#aroundToolRun({ name: tool.name, input, signal }, (actual) =>
        tool.run(actual, toolCall),
      );
      const response = output.detail ?? output.content;
      const after = await this.#hooks.run(
        { hook_event_name: 'PostToolUse', ...hookFields, tool_response: response },
        signal,
      );
      context.push(...after.context);
      if (after.blocked !== undefined) context.push(after.blocked);
      const { updatedOutput } = after;
      if (updatedOutput !== undefined) {
        output.content =
          typeof updatedOutput === 'string' ? updatedOutput : JSON.stringify(updatedOutput);
      }
      return { ...output, context, stopped: after.stopped };
    } catch (error) {
      signal.throwIfAborted();
      const message = errorMessage(error);
      if (error instanceof TurnStopped) {
        return { content: message, isError: true, context, stopped: message };
      }
      const failed = await this.#hooks.run(
        {
          hook_event_name: 'PostToolUseFailure',
          ...hookFields,
          error: message,
          is_interrupt: false,
        },
        signal,
      );
      return { content: message, isError: true, context: [...context, ...failed.context] };
    }
  }

  /** Asks for permission if the call needs it, and returns the approved input. Throws if the call is denied. */
  async #allow(
    tool: Tool,
    input: Record<string, unknown>,
    callId: string,
    { signal, parentToolUseId }: CallScope,
  ): Promise<{ input: Record<string, unknown>; approvedPath?: string }> {
    const guard = await tool.guard(input);
    if (!guard) return { input };
    if (!this.#canUseTool) throw new Error('Nobody is there to allow this call');
    const context = { signal, toolUseID: callId, parentToolUseId, ...guard };
    const answer = await untilAborted(this.#canUseTool(tool.name, input, context), signal);
    if (answer.behavior === 'allow') {
      const approved = tool.parseApproved(answer.updatedInput ?? input);
      // A symbolic link may have been put into the path while the user was deciding.
      const now = await tool.guard(approved);
      if (now?.path !== guard.path) throw movedError();
      return { input: approved, approvedPath: guard.path };
    }
    if (answer.interrupt) throw new TurnStopped(answer.message);
    throw new Error(answer.message);
  }
}

function toBatches(calls: ToolUseBlock[], tools: Tool[]): ToolUseBlock[][] {
  const batches: ToolUseBlock[][] = [];
  let isOpen = false;
  for (const call of calls) {
    const isParallel = tools.find((tool) => tool.name === call.name)?.isParallel ?? false;
    const last = batches.at(-1);
    if (isParallel && isOpen && last && last.length < maxParallel) last.push(call);
    else batches.push([call]);
    isOpen = isParallel;
  }
  return batches;
}
