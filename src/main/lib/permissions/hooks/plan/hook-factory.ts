import type { HookCallbackMatcher, HookEventName } from '#platform/agent-sdk/hooks.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { HostHookRegistration } from './host-hook-plan.ts';

export type HookMatcherEntry = HookCallbackMatcher & Pick<HostHookRegistration, 'resetForNewTurn'>;
export type HookFactoryOutput = Partial<Record<HookEventName, HookMatcherEntry[]>>;

export interface HookFactoryContext {
  chatId: string;
  subChatId: string;
  cwd: string;
  executionEnv: 'local' | 'vm' | 'vzx';
  mcpExecutionScopeId?: string;
  /** These three follow the running turn, so a hook reads them when it is called. They are unset between turns. */
  readonly streamId?: string;
  readonly userMessageId?: string;
  readonly abortSignal?: AbortSignal;
  /** Returns the function that adds an event to the running answer, if there is one. */
  getEmitter: () => ((event: SessionEvent) => void) | undefined;
  /** Adds an event to the running answer. It never throws. */
  safeEmit: (event: SessionEvent) => void;
  /** Skills can be installed while the session is open, so each call looks them up. */
  resolveAppSkillAlias?: (name: string) => Promise<string>;
}

/** Contributes hooks to an engine session. It returns an empty record if it has none for this context. */
export type HookFactory = (context: HookFactoryContext) => HookFactoryOutput;

/** Runs `action` until either signal fires, and throws that signal's reason even if the action ignored it. */
export async function withHookSignal<Result>(
  options: { signal: AbortSignal },
  other: AbortSignal,
  action: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const signal = AbortSignal.any([options.signal, other]);
  signal.throwIfAborted();
  const result = await action(signal);
  signal.throwIfAborted();
  return result;
}
