import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import { errorName } from '#shared/errors.ts';
import type { HookDecision } from '../hook-decision.ts';
import { type HookFactoryOutput, withHookSignal } from '../plan/hook-factory.ts';
import type { HostInvocation } from '../plan/host-hook-plan.ts';
import { hookEvents, toHostInvocation, toSdkHookOutput } from '../plan/sdk-conversion.ts';
import { unlimitedHookSeconds } from '../sdk-hooks.ts';
import { type CommandHookDeps, runCommandHooks } from './command-hooks.ts';
import type { UserHookEvent } from './user-hook-settings.ts';

type Deps = CommandHookDeps & { subChatId: string; cwd: string };

const backgroundTimeoutMs = 60_000;
const endReasons = ['clear', 'logout', 'prompt_input_exit'];
const closedMessage = 'User hook session closed';

/** Runs the user's hooks for one engine session. */
export class UserHookRunner {
  readonly #deps: Deps;
  readonly #pendingCalls = new Map<string, HostInvocation & { event: 'tool.before' }>();
  readonly #failures = new Map<string, { result: Promise<HookDecision>; observedOnly: boolean }>();
  readonly #background = new Set<Promise<void>>();
  readonly #lifetime = new AbortController();
  #closing: Promise<void> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Runs an event's hooks. A call's failure hooks run once, however often the failure is reported. */
  async dispatch(
    name: UserHookEvent,
    invocation: HostInvocation,
    observedOnly = false,
  ): Promise<HookDecision> {
    if (name === 'SessionEnd') return runCommandHooks(name, invocation, this.#deps);
    const run = () =>
      withHookSignal(invocation, this.#lifetime.signal, (signal) =>
        runCommandHooks(name, { ...invocation, signal }, this.#deps),
      );
    this.#lifetime.signal.throwIfAborted();
    if (!('toolUseId' in invocation) || invocation.toolUseId === '') return run();
    const { toolUseId } = invocation;
    if (invocation.event === 'tool.before') this.#pendingCalls.set(toolUseId, invocation);
    else this.#pendingCalls.delete(toolUseId);
    if (invocation.event !== 'tool.failed') return run();
    const failure = this.#failures.get(toolUseId) ?? { result: run(), observedOnly };
    failure.observedOnly &&= observedOnly;
    this.#failures.set(toolUseId, failure);
    return failure.result;
  }

  /** Runs the failure hooks in the background, for a call whose engine will not report the failure itself. */
  observeToolFailure(toolUseId: string, error: string, isInterrupt: boolean): void {
    const { configuration, log } = this.#deps;
    const call = this.#pendingCalls.get(toolUseId);
    const event = 'PostToolUseFailure';
    if (!call || !configuration.hooks[event]?.length) return;
    const signal = AbortSignal.timeout(backgroundTimeoutMs);
    const observe = async (): Promise<void> => {
      const result = await this.dispatch(
        event,
        { ...call, event: 'tool.failed', error, isInterrupt, signal },
        true,
      );
      if (result.terminate || result.additionalContext)
        log.warn('Observed tool failure hook cannot inject model context', { event });
    };
    const running = observe()
      .catch((failure: unknown) =>
        log.warn('User tool failure hook failed', { errorName: errorName(failure) }),
      )
      .finally(() => this.#background.delete(running));
    this.#background.add(running);
  }

  /** Stops the background runs and then runs the "SessionEnd" hooks, once. */
  endSession(end: { sessionId: string; reason: string }): Promise<void> {
    this.#closing ??= this.#close(end);
    return this.#closing;
  }

  /** Returns the runner as hooks of the agent SDK, or none if the user has none. */
  toSdkHooks(): HookFactoryOutput {
    if (Object.keys(this.#deps.configuration.hooks).length === 0) return {};
    const entries = hookEvents.map(([name, event]) => {
      const callback: HookCallback = async (input, toolUseId, { signal }) => {
        if (name !== 'SessionEnd')
          return toSdkHookOutput(
            await this.dispatch(name, toHostInvocation(event, input, toolUseId, signal)),
          );
        await this.endSession({ sessionId: input.session_id, reason: input.reason ?? '' });
        return {};
      };
      // Some engines number their calls anew in every turn.
      const resetForNewTurn = (): void => this.#failures.clear();
      return [name, [{ hooks: [callback], timeout: unlimitedHookSeconds, resetForNewTurn }]];
    });
    return Object.fromEntries(entries);
  }

  /** Reports the calls that a turn has left without a result. */
  observeTurnEnd(): void {
    for (const toolUseId of this.#pendingCalls.keys())
      this.observeToolFailure(toolUseId, 'The turn ended during the call', true);
    this.#pendingCalls.clear();
  }

  async #close({ sessionId, reason }: { sessionId: string; reason: string }): Promise<void> {
    const { subChatId, cwd } = this.#deps;
    this.#lifetime.abort(new Error(closedMessage));
    await Promise.allSettled(this.#background);
    await this.dispatch('SessionEnd', {
      event: 'session.ended',
      sessionId,
      subChatId,
      cwd,
      reason: endReasons.includes(reason) ? reason : 'other',
      signal: AbortSignal.timeout(backgroundTimeoutMs),
    });
  }
}
