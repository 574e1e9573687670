import type { HookInput, HookOutput } from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { CodedError, errorCode, type ErrorCode } from '#shared/errors.ts';
import type { ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import {
  callProfileHook,
  defaultHookTimeout,
  type HookConnection,
  type ProfileHookHandler,
} from './call-profile-hook.ts';
import {
  createFailClosedDecision,
  createInvalidToolBeforeDecision,
  projectDecisionToHookOutput,
} from './hook-decision.ts';

interface Deps extends HookConnection {
  hooks: () => ProfileHttpHooks;
}

const sdkEvents = ['SessionStart', 'PreToolUse', 'PostToolUse', 'Stop'] as const;

/** The addresses that an organisation wants asked or told when its people's agents work. */
export class ProfileHooks {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** For the options of an agent. */
  forAgent(): NonNullable<QueryOptions['hooks']> {
    const hooks = this.#deps.hooks();
    return Object.fromEntries(
      sdkEvents.map((event) => [
        event,
        (hooks[event] ?? []).flatMap(({ matcher = '', hooks: handlers }) =>
          handlers.map((handler) => ({
            matcher: matcher.trim(),
            // Ours comes first, because it says what has failed.
            timeout: (handler.timeout ?? defaultHookTimeout) + 1,
            hooks: [
              (input: HookInput, _id: unknown, { signal }: { signal: AbortSignal }) =>
                this.#callForAgent(handler, input, signal),
            ],
          })),
        ),
      ]),
    );
  }

  /**
   * Before a message goes to the agent: what the organisation adds for the model. Fails when it cannot be
   * asked, and with "PROMPT_REFUSED" when it does not want the message sent.
   */
  async checkPrompt(
    message: { session_id: string; cwd: string; prompt: string },
    signal: AbortSignal,
  ): Promise<string[]> {
    const input = { hook_event_name: 'UserPromptSubmit', ...message };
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

  /** A check before a tool call that fails keeps the call from running. */
  async #callForAgent(
    handler: ProfileHookHandler,
    input: HookInput,
    signal: AbortSignal,
  ): Promise<HookOutput> {
    try {
      return await callProfileHook(this.#deps, handler, { ...input }, signal);
    } catch (error) {
      if (signal.aborted || input.hook_event_name !== 'PreToolUse') throw error;
      return projectDecisionToHookOutput(
        errorCode(error) === 'HOOK_OUTPUT_INVALID'
          ? createInvalidToolBeforeDecision()
          : createFailClosedDecision(
              'tool.before',
              'A check before this call failed; it did not run.',
            ),
      );
    }
  }
}

export function assertNotBlocked(
  { decision, continue: goesOn, reason, stopReason }: HookOutput,
  code: ErrorCode,
): void {
  if (decision !== 'block' && goesOn !== false) return;
  throw new CodedError(code, { details: { kind: 'hook', reason: reason ?? stopReason } });
}
