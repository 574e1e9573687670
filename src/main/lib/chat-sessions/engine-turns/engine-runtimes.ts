import {
  DetachedTasks,
  type RequestedWork,
} from '#main/lib/agent-engines/main-session/detached-tasks.ts';
import type { DefaultAgentRuntimeHost } from '#main/lib/agent-engines/runtime-host/runtime-host.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import type { EngineRuntime } from './engine-runtime.ts';
import type { LaunchDeps } from './launch-runtime.ts';

interface Deps extends Pick<
  LaunchDeps,
  'bindings' | 'backgroundTasks' | 'programs' | 'getRunningTurn' | 'log'
> {
  host: DefaultAgentRuntimeHost;
}

/** The reason with which a release aborts a runtime that is still starting. */
class EngineHostCloseRequest extends Error {
  override readonly name = 'EngineHostCloseRequest';
  readonly reason: string;

  constructor(reason: string) {
    super(`The engine session was released: ${reason}`);
    this.reason = reason;
  }
}

interface Preparation {
  identityScope: LocalIdentityScope;
  abort: (reason: EngineHostCloseRequest) => void;
  settled: Promise<unknown>;
}

/** Keeps at most one runtime for each conversation, and releases them. */
export class EngineRuntimes {
  readonly #deps: Deps;
  readonly #runtimes = new Map<string, EngineRuntime>();
  readonly #preparations = new Map<string, Preparation>();
  readonly #detachedTasks = new DetachedTasks();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get(subChatId: string): EngineRuntime | undefined {
    return this.#runtimes.get(subChatId);
  }

  listConversationsOfOthers(scope: LocalIdentityScope): string[] {
    const detached = this.#detachedTasks.list().map((each) => [each.subChatId, each] as const);
    return [...this.#runtimes, ...this.#preparations, ...detached]
      .filter(([, { identityScope }]) => !isSameIdentityScope(identityScope, scope))
      .map(([subChatId]) => subChatId);
  }

  /** Closes the conversation's runtime and opens another. A stop or a release aborts the opening. */
  async replace(
    { subChatId, identityScope, signal: stopped }: RunningTurn,
    open: (signal: AbortSignal) => Promise<EngineRuntime>,
  ): Promise<EngineRuntime> {
    const { signal, abort } = linkedAbort(stopped);
    const opening = (async () => {
      this.#detachTasks(subChatId);
      await this.#close(subChatId, 'replaced');
      signal.throwIfAborted();
      const runtime = await open(signal);
      this.#runtimes.set(subChatId, runtime);
      for (const tasks of this.#detachedTasks.take(subChatId, runtime.requester)) {
        runtime.tools.tasks.takeOver(tasks);
      }
      return runtime;
    })();
    this.#preparations.set(subChatId, {
      identityScope,
      abort,
      settled: Promise.allSettled([opening]),
    });
    try {
      return await opening;
    } finally {
      this.#preparations.delete(subChatId);
    }
  }

  /** Hands the runtime to the host, which closes it once it has been idle for a while. */
  settleEngineModeTurn(runtime: EngineRuntime, turnId: string): void {
    const { host, backgroundTasks, getRunningTurn } = this.#deps;
    const { runtimeId, runtimeScopeId: subChatId } = runtime.lease;
    if (this.get(subChatId) !== runtime) return;
    const canCloseImmediately = (): boolean =>
      this.get(subChatId) === runtime &&
      !this.#preparations.has(subChatId) &&
      !getRunningTurn(subChatId) &&
      !backgroundTasks.hasRegistered(subChatId);
    const { residentProcess } = runtime.session;
    host.scheduleIdleClose({ runtimeId, turnId, residentProcess, canCloseImmediately }, (reason) =>
      this.releaseEngineSession(subChatId, reason),
    );
  }

  /** With `replaceHistory`, the engine's own session is never resumed again. */
  async releaseEngineSession(
    subChatId: string,
    reason: string,
    { replaceHistory = false } = {},
  ): Promise<void> {
    if (replaceHistory) this.#deps.bindings.invalidate(subChatId);
    const preparation = this.#preparations.get(subChatId);
    preparation?.abort(new EngineHostCloseRequest(reason));
    if (preparation) await preparation.settled;
    if (replaceHistory) this.#detachTasks(subChatId);
    await this.#close(subChatId, reason);
    await this.#detachedTasks.endConversation(subChatId, reason);
  }

  async releaseFor(isEnded: (work: RequestedWork) => boolean): Promise<void> {
    const ended = [...this.#runtimes].filter(([subChatId, { requester }]) =>
      isEnded({ subChatId, requester }),
    );
    await Promise.all(
      ended.map(([subChatId]) => this.releaseEngineSession(subChatId, 'user-cancel')),
    );
    await this.#detachedTasks.stop(isEnded);
  }

  /** Closes every session, the host and the resident processes, even if some of that fails. */
  async performReleaseAllEngineSessions(reason: string): Promise<void> {
    const detached = this.#detachedTasks.list().map(({ subChatId }) => subChatId);
    const open = [...this.#preparations.keys(), ...this.#runtimes.keys(), ...detached];
    const subChatIds = new Set(open);
    const results = await Promise.allSettled(
      Array.from(subChatIds, (subChatId) => this.releaseEngineSession(subChatId, reason)),
    );
    await this.#deps.host.close(reason).finally(this.#deps.programs.shutdownResidentProcesses);
    const failures = results.flatMap((result) =>
      result.status === 'rejected' ? [result.reason] : [],
    );
    if (failures.length > 0) throw new AggregateError(failures, 'Engine shutdown cleanup failed');
  }

  /** Lets the background tasks go on until whoever has started them writes again. */
  #detachTasks(subChatId: string): void {
    const runtime = this.get(subChatId);
    if (!runtime) return;
    const { identityScope, requester, tools } = runtime;
    const tasks = tools.tasks.detach();
    this.#detachedTasks.keep({ subChatId, identityScope, requester, tasks });
  }

  /** Closing the scope also waits for a runtime that is already closing, and retries one that failed to. */
  #close(subChatId: string, reason: string): Promise<void> {
    this.#runtimes.delete(subChatId);
    return this.#deps.host.closeRuntimeScope(subChatId, reason);
  }
}
