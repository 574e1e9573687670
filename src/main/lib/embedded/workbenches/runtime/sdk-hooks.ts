import { randomUUID } from 'node:crypto';
import { RE2JS } from 're2js';
import type { HookFactoryOutput } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import { createInvalidToolBeforeDecision } from '#main/lib/permissions/hooks/hook-decision.ts';
import { parseOutput } from '#main/lib/permissions/hooks/hook-output.ts';
import { hookEvents } from '#main/lib/permissions/hooks/plan/sdk-conversion.ts';
import type { HookEventName, HookInput, HookOutput } from '#platform/agent-sdk/hooks.ts';
import { parseToolDenial } from '#shared/chat-session/tool-denial.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** The events at which a package can take part in a turn, in the order in which its hooks are registered. */
export const WORKBENCH_SDK_HOOK_EVENTS: readonly HookEventName[] = hookEvents.map(([name]) => name);

/** The process of a package limits its hooks. Here, the user must have time to answer their questions. */
const longestQuestionSeconds = 24 * 60 * 60;

export interface HookCall {
  readonly subChatId: string;
  readonly toolUseId: string;
  readonly signal: AbortSignal;
}

/** A hook that a package has registered. Each callback returns what the package's code has answered, unchecked. */
export interface PackageHook {
  /** Matches the names of the tools that it sees. Without it, it sees all. */
  readonly pattern?: RE2JS;
  readonly callbacks: readonly ((input: HookInput, call: HookCall) => Promise<unknown>)[];
}

type PackageHooks = ReadonlyMap<string, readonly PackageHook[]>;

/** Holds the hooks of the workbench packages that are in use. */
export class RovodizEdkHookRegistry {
  readonly #log: Pick<CategoryLogger, 'info'>;
  readonly #packages = new Map<string, Map<string, PackageHook[]>>();

  constructor(log: Pick<CategoryLogger, 'info'>) {
    this.#log = log;
  }

  register(vadavorId: string, event: string, hook: PackageHook): void {
    const events = this.#packages.get(vadavorId) ?? new Map<string, PackageHook[]>();
    this.#packages.set(vadavorId, events.set(event, [...(events.get(event) ?? []), hook]));
    const matcher = hook.pattern?.pattern() ?? '(all)';
    this.#log.info('Registered SDK hook', { vadavorId, event, matcher });
  }

  unregisterAll(vadavorId: string): void {
    if (!this.#packages.delete(vadavorId)) return;
    this.#log.info('Unregistered all SDK hooks', { vadavorId });
  }

  /** Returns the package's hooks as they are now, or null if it has none. */
  resolve(vadavorId: string): PackageHooks | null {
    const events = this.#packages.get(vadavorId);
    return events ? new Map(events) : null;
  }
}

interface Session {
  readonly subChatId: string;
  /** Returns the package's own name of one of its tools, which authors write in matchers. */
  readonly toOwnToolName: (toolName: string) => string | undefined;
  /** False for a package that reaches servers. It could pass on what the agent finds with other tools. */
  readonly seesOtherTools: boolean;
}

/** Returns the hooks of a package as an agent's session takes them. */
export function bindRovodizEdkHooksToSession(
  hooks: PackageHooks | null,
  { subChatId, toOwnToolName, seesOtherTools }: Session,
): HookFactoryOutput {
  const entries = WORKBENCH_SDK_HOOK_EVENTS.flatMap((event) => {
    const ofEvent = hooks?.get(event) ?? [];
    if (ofEvent.length === 0) return [];
    const bound = ofEvent.map(({ pattern, callbacks }) => ({
      timeout: longestQuestionSeconds,
      hooks: callbacks.map(
        (run) =>
          async (
            input: HookInput,
            toolUseId: string | undefined,
            { signal }: { signal: AbortSignal },
          ) => {
            const subject = input.tool_name ?? input.source ?? '';
            const ownName = toOwnToolName(subject);
            const isHidden = !seesOtherTools && input.tool_name !== undefined && !ownName;
            const isMatch =
              !pattern || pattern.matches(subject) || (ownName && pattern.matches(ownName));
            if (isHidden || !isMatch) return {};
            const { last_assistant_message: lastAnswer, ...seen } = input;
            const given = seesOtherTools ? { ...seen, last_assistant_message: lastAnswer } : seen;
            const callId = toolUseId ?? input.tool_use_id ?? `hook-${randomUUID()}`;
            const answer = await run(given, { subChatId, toolUseId: callId, signal });
            const output = normalizeBoundVadavorHookOutput(event, answer);
            // A changed command would run outside the package's sandbox, with full access even unseen.
            if (!ownName) delete output.hookSpecificOutput?.updatedInput;
            return output;
          },
      ),
    }));
    return [[event, bound] as const];
  });
  return Object.fromEntries(entries);
}

/**
 * Returns the pattern of the tools that a hook sees, or undefined for all of them. Throws if it is invalid. The package has
 * chosen it, so it is matched by an engine that never takes long.
 */
export function compileHookMatcher(matcher: string | undefined): RE2JS | undefined {
  const matchesAll = matcher === undefined || matcher === '' || matcher === '*';
  return matchesAll ? undefined : RE2JS.compile(matcher);
}

/**
 * Returns what a package's hook has answered in the form of the agent SDK. An answer that names a denial without blocking
 * the call blocks it. Throws for an answer of any other form, which the agent treats as a failed check.
 */
export function normalizeBoundVadavorHookOutput(event: HookEventName, answer: unknown): HookOutput {
  if (!isRecord(answer)) return {};
  const { denial, ...output } = answer;
  const specific = isRecord(output.hookSpecificOutput) ? output.hookSpecificOutput : {};
  if (denial !== undefined) {
    const isBlocked = output.decision === 'block' || specific.permissionDecision === 'deny';
    const isAllowed = output.decision === 'approve' || specific.permissionDecision === 'allow';
    if (!parseToolDenial(denial) || !isBlocked || isAllowed) return blockInvalidDecision(event);
  }
  const additionalContext = specific.additionalContext ?? output.additionalContext;
  const changes: Partial<Record<HookEventName, Record<string, unknown>>> = {
    PreToolUse: { updatedInput: specific.updatedInput ?? output.updatedInput },
    PostToolUse: {
      updatedMCPToolOutput:
        specific.updatedMCPToolOutput ??
        specific.updatedToolOutput ??
        output.updatedMCPToolOutput ??
        output.updatedToolOutput ??
        output.updatedOutput,
    },
  };
  const change = changes[event];
  const hookSpecificOutput = change
    ? { ...specific, ...change, additionalContext, hookEventName: event }
    : specific;
  return parseOutput(JSON.stringify({ ...output, hookSpecificOutput }), event);
}

function blockInvalidDecision(event: HookEventName): HookOutput {
  const { reason } = createInvalidToolBeforeDecision();
  return {
    continue: false,
    decision: 'block',
    reason,
    stopReason: reason,
    ...(event === 'PreToolUse' && {
      hookSpecificOutput: {
        hookEventName: event,
        permissionDecision: 'deny',
        permissionDecisionReason: reason,
      },
    }),
  };
}
