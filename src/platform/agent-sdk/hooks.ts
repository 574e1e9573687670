import { type Context, createContext, runInContext } from 'node:vm';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const matchTimeoutMs = 100;
/** Only there can a match be stopped. */
let matching: Context | undefined;

export type HookEventName =
  | 'PreToolUse'
  | 'PostToolUse'
  | 'PostToolUseFailure'
  | 'SessionStart'
  | 'Stop'
  | 'SessionEnd';

export interface HookInput {
  hook_event_name: HookEventName;
  session_id: string;
  cwd: string;
  model: string;
  permission_mode?: string;
  tool_name?: string;
  tool_input?: unknown;
  tool_use_id?: string;
  tool_response?: unknown;
  error?: string;
  is_interrupt?: boolean;
  source?: 'startup' | 'resume' | 'compact';
  reason?: string;
  stop_hook_active?: boolean;
  last_assistant_message?: string;
}

export interface HookOutput {
  /** False ends the turn. */
  continue?: boolean;
  decision?: 'block';
  reason?: string;
  stopReason?: string;
  systemMessage?: string;
  hookSpecificOutput?: {
    hookEventName?: string;
    permissionDecision?: 'deny';
    permissionDecisionReason?: string;
    updatedInput?: Record<string, unknown>;
    additionalContext?: string;
    updatedMCPToolOutput?: unknown;
  };
}

export type HookCallback = (
  input: HookInput,
  toolUseId: string | undefined,
  options: { signal: AbortSignal },
) => Promise<HookOutput>;

export interface HookCallbackMatcher {
  /** A regular expression for the whole tool name, or for the source of a session start. */
  matcher?: string;
  hooks: HookCallback[];
  /** The time-out in seconds. */
  timeout?: number;
}

/** Combines the outputs of all hooks of one event. */
export interface HookVerdict {
  /** The reason why the tool call, or the end of the turn, was blocked. */
  blocked?: string;
  /** The reason to stop the whole turn. */
  stopped?: string;
  updatedInput?: Record<string, unknown>;
  updatedOutput?: unknown;
  context: string[];
}

export type HookEventFields = Omit<HookInput, 'session_id' | 'cwd' | 'model' | 'permission_mode'>;

const defaultTimeout = 60;
/** How often "Stop" hooks can keep the agent at work in one turn. Each time costs money, and some never agree. */
export const maxStopHookRounds = 10;

export class HookRunner {
  readonly #hooks: Partial<Record<HookEventName, HookCallbackMatcher[]>>;
  readonly #session: () => Pick<HookInput, 'session_id' | 'cwd' | 'model' | 'permission_mode'>;
  readonly #log: CategoryLogger;

  constructor(options: {
    hooks: Partial<Record<HookEventName, HookCallbackMatcher[]>>;
    session: () => Pick<HookInput, 'session_id' | 'cwd' | 'model' | 'permission_mode'>;
    log: CategoryLogger;
  }) {
    this.#hooks = options.hooks;
    this.#session = options.session;
    this.#log = options.log;
  }

  /** Runs the hooks in order until one blocks. Each hook sees the changes of the previous ones. */
  async run(fields: HookEventFields, signal: AbortSignal): Promise<HookVerdict> {
    const verdict: HookVerdict = { context: [] };
    const subject = fields.tool_name ?? fields.source ?? '';
    for (const entry of this.#hooks[fields.hook_event_name] ?? []) {
      if (!matchesHook(entry.matcher, subject)) continue;
      for (const hook of entry.hooks) {
        const input: HookInput = { ...this.#session(), ...fields };
        if (verdict.updatedInput) input.tool_input = verdict.updatedInput;
        const output = await this.#call(hook, input, entry.timeout ?? defaultTimeout, signal);
        merge(verdict, output);
        if (verdict.blocked !== undefined || verdict.stopped !== undefined) return verdict;
      }
    }
    return verdict;
  }

  async #call(
    hook: HookCallback,
    input: HookInput,
    timeout: number,
    signal: AbortSignal,
  ): Promise<HookOutput> {
    const event = input.hook_event_name;
    try {
      return await withDeadline(
        timeout * 1000,
        (deadline) => hook(input, input.tool_use_id, { signal: deadline }),
        { signal, what: `${event} hook` },
      );
    } catch (error) {
      signal.throwIfAborted();
      this.#log.warn('Failed to run a hook', { event, error: errorMessage(error) });
      // A failing PreToolUse hook must block the call, not allow it.
      if (event !== 'PreToolUse') return {};
      return { decision: 'block', reason: 'A check before this call failed, so it was not run.' };
    }
  }
}

export function matchesHook(matcher: string | undefined, subject: string): boolean {
  if (matcher === undefined || matcher === '' || matcher === '*') return true;
  const pattern = new RegExp(`^(?:${matcher})$`);
  // Plugins bring patterns of their own, and even a short one can take years. Such a hook runs for every call.
  matching ??= createContext();
  Object.assign(matching, { pattern, subject });
  try {
    return runInContext('pattern.test(subject)', matching, { timeout: matchTimeoutMs }) as boolean;
  } catch (error) {
    if (errorCode(error) === 'ERR_SCRIPT_EXECUTION_TIMEOUT') return true;
    throw error;
  }
}

/** An invalid matcher would fail every tool call. */
export function isValidHookMatcher(matcher: string): boolean {
  try {
    matchesHook(matcher, '');
    return true;
  } catch {
    return false;
  }
}

function merge(verdict: HookVerdict, output: HookOutput): void {
  const specific = output.hookSpecificOutput;
  if (output.continue === false) verdict.stopped = output.stopReason ?? output.reason ?? '';
  if (output.decision === 'block' || specific?.permissionDecision === 'deny') {
    verdict.blocked = specific?.permissionDecisionReason ?? output.reason ?? 'Refused by a hook.';
  }
  if (specific?.updatedInput) verdict.updatedInput = specific.updatedInput;
  if (specific?.updatedMCPToolOutput !== undefined) {
    verdict.updatedOutput = specific.updatedMCPToolOutput;
  }
  if (specific?.additionalContext) verdict.context.push(specific.additionalContext);
}
