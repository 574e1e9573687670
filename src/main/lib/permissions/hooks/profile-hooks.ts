import { type HookOutput, matchesHook } from '#platform/agent-sdk/hooks.ts';
import { CodedError, type ErrorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import {
  callProfileHook,
  type HookConnection,
  type ProfileHookHandler,
} from './call-profile-hook.ts';
import {
  createFailClosedDecision,
  createInvalidToolBeforeDecision,
  type HookDecision,
  mergeHookOutput,
} from './hook-decision.ts';
import { type HookInvocation, projectInput } from './hook-input.ts';

interface Deps extends HookConnection {
  hooks: () => ProfileHttpHooks;
  log: CategoryLogger;
}

const externalEventNames = {
  'session.started': 'SessionStart',
  'tool.before': 'PreToolUse',
  'tool.after': 'PostToolUse',
  'turn.stopping': 'Stop',
  notification: 'Notification',
  'history.compacting': 'PreCompact',
  'history.compacted': 'PostCompact',
} as const;

export type ProfileHookInvocation = Extract<
  HookInvocation,
  { event: keyof typeof externalEventNames }
>;

interface RunOptions {
  signal: AbortSignal;
  model?: string;
  /** Other names of the tool that a matcher may use. */
  aliases?: readonly string[];
}

/** Calls the HTTP hooks of the organisation's profile. They are read at each event, so changes apply at once. */
export class ProfileHooks {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Runs the matching handlers in order until one blocks. A failing "tool.before" handler denies the call;
   * any other failing handler is skipped.
   */
  async run(invocation: ProfileHookInvocation, options: RunOptions): Promise<HookDecision> {
    const { signal, model, aliases = [] } = options;
    const event = externalEventNames[invocation.event];
    let decision: HookDecision = {};
    for (const handler of this.#findHandlers(invocation, aliases)) {
      const { updatedInput } = decision;
      const current = { ...invocation, ...(updatedInput && { input: updatedInput }) };
      try {
        const input = projectInput(event, current, model);
        const output = await callProfileHook(this.#deps, handler, input, signal);
        decision = mergeHookOutput(decision, output, invocation.event);
      } catch (error) {
        signal.throwIfAborted();
        this.#deps.log.warn('Failed to run a profile hook', { event, error: errorMessage(error) });
        if (invocation.event === 'tool.before') return denyAfterFailure(error);
      }
      if (decision.action === 'block' || decision.terminate) break;
    }
    return decision;
  }

  /**
   * Checks a message before it is sent and returns the context that the hooks add for the model. Throws
   * `PROMPT_REFUSED` if a hook blocks it, and rethrows the failure of a hook.
   */
  async checkPrompt(
    { session_id: sessionId, cwd, prompt }: { session_id: string; cwd: string; prompt: string },
    signal: AbortSignal,
  ): Promise<string[]> {
    const invocation = { event: 'turn.preparing', sessionId, cwd, userMessage: prompt } as const;
    const input = projectInput('UserPromptSubmit', invocation);
    const handlers = (this.#deps.hooks().UserPromptSubmit ?? []).flatMap(({ hooks }) => hooks);
    const context: string[] = [];
    for (const handler of handlers) {
      const output = await callProfileHook(this.#deps, handler, input, signal);
      assertNotBlocked(output, 'PROMPT_REFUSED');
      const { additionalContext } = output.hookSpecificOutput ?? {};
      if (additionalContext) context.push(additionalContext);
    }
    return context;
  }

  #findHandlers(
    invocation: ProfileHookInvocation,
    aliases: readonly string[],
  ): ProfileHookHandler[] {
    const subjects = [readMatcherSubject(invocation), ...aliases];
    return (this.#deps.hooks()[externalEventNames[invocation.event]] ?? [])
      .filter(({ matcher }) => subjects.some((subject) => matchesHook(matcher?.trim(), subject)))
      .flatMap(({ hooks }) => hooks);
  }
}

export function readMatcherSubject(invocation: HookInvocation): string {
  if ('toolName' in invocation) return invocation.toolName;
  if (invocation.event === 'notification') return invocation.notificationType;
  return 'source' in invocation ? invocation.source : '';
}

function denyAfterFailure(error: unknown): HookDecision {
  return hasErrorCode(error, 'HOOK_OUTPUT_INVALID')
    ? createInvalidToolBeforeDecision()
    : createFailClosedDecision('tool.before', 'A check before this call failed; it did not run.');
}

/** Throws if the output refuses the step. `kind` tells the user whose hook that was. */
export function assertNotBlocked(
  { decision, continue: shouldContinue, reason, stopReason }: HookOutput,
  code: ErrorCode,
  kind: 'hook' | 'userHook' = 'hook',
): void {
  if (decision !== 'block' && shouldContinue !== false) return;
  throw new CodedError(code, { details: { kind, reason: reason ?? stopReason } });
}
