import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import type { QueryRuntime } from './query-runtime.ts';
import { buildDirectoryAccessReminder, type SandboxPaths } from './reminders.ts';

const idleTimeoutMs = 30 * 60_000;

interface RuntimeEntryOptions {
  requester: TurnRequester;
  policySignature: string | undefined;
  /** Present if the agent's shell runs in the virtual machine. */
  readVmPaths?: () => SandboxPaths;
  buildEnvironmentReminder: () => string;
  buildToolListReminder?: () => string;
  onIdle: () => void;
}

/** Holds a runtime between turns, with its directories, its deferred plugin reload and its idle timer. */
export class RuntimeEntry {
  readonly runtime: QueryRuntime;
  readonly requester: TurnRequester;
  readonly policySignature: string | undefined;
  readonly #options: RuntimeEntryOptions;
  /** The requested paths that the agent has accepted. */
  readonly #addedDirectories = new Set<string>();
  /** The paths of the last addition. Those that the agent refused are retried with the next one. */
  #pendingDirectoryAdds: string[] = [];
  readonly #directoryAdds = new KeyedMutex();
  #directoryReminder: string | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  readonly #pendingPluginReloadReasons = new Set<string>();
  #isReloadingPlugins = false;

  constructor(runtime: QueryRuntime, options: RuntimeEntryOptions) {
    this.runtime = runtime;
    this.requester = options.requester;
    this.policySignature = options.policySignature;
    this.#options = options;
    this.noteActivity();
  }

  /** Runs a deferred plugin reload if no turn is running, and restarts the idle timer. */
  noteActivity(): void {
    this.#flushPendingPluginReload();
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => {
      const { hasRunningTurn, hasBackgroundTasks } = this.runtime;
      if (!hasRunningTurn && !hasBackgroundTasks) this.#options.onIdle();
    }, idleTimeoutMs).unref();
  }

  /** Queues the reminders that hold for the whole session: the environment, the tools and the directories. */
  enqueueSessionReminders(): void {
    this.runtime.addReminder(this.#options.buildEnvironmentReminder());
    this.#enqueueMcpToolListReminder();
    if (this.#directoryReminder) this.runtime.addReminder(this.#directoryReminder);
  }

  #enqueueMcpToolListReminder(): void {
    const text = this.#options.buildToolListReminder?.();
    if (!text) return;
    this.runtime.addReminder(text);
    this.runtime.log.debug('Injected lazy load tool list', { length: text.length });
  }

  /** Opens the new directories and those refused earlier. Returns null if there was nothing to open. */
  addDirectories(directories: readonly string[]): Promise<{ failed: string[] } | null> {
    return this.#directoryAdds.run(this.runtime.subChatId, () => this.#addDirectories(directories));
  }

  /** Opens the session's own directories, and tells an agent in the virtual machine where it finds them. */
  async openSessionDirectories(directories: readonly string[]): Promise<void> {
    await this.addDirectories(directories);
    if (this.#options.readVmPaths && !this.#directoryReminder) this.#enqueueDirectoryReminder([]);
  }

  async #addDirectories(directories: readonly string[]): Promise<{ failed: string[] } | null> {
    const requested = [...this.#pendingDirectoryAdds, ...directories.map((path) => path.trim())];
    const paths = [...new Set(requested)].filter(
      (path) => path !== '' && !this.#addedDirectories.has(path),
    );
    if (paths.length === 0) return null;
    this.#pendingDirectoryAdds = paths;
    const result = await this.runtime.addDirectories(paths);
    if (!result) {
      const details = { queued: paths.length };
      this.runtime.log.warn(
        'Deferred main session directory sync failed and remains queued',
        details,
      );
      return { failed: paths };
    }
    for (const path of result.added) this.#addedDirectories.add(path);
    // The SDK lists the working directory first.
    if (result.added.length > 0) this.#enqueueDirectoryReminder(result.directories.slice(1));
    return { failed: result.failed.map(({ path }) => path) };
  }

  #enqueueDirectoryReminder(additional: readonly string[]): void {
    const { runtime } = this;
    const paths = this.#options.readVmPaths?.();
    this.#directoryReminder = buildDirectoryAccessReminder(runtime.cwd, additional, paths);
    runtime.addReminder(this.#directoryReminder);
    runtime.log.info('Main session directory context updated', { directories: additional.length });
  }

  /** Reloads the plugins now, or after the running turn or reload. */
  reloadPlugins(reason: string): void {
    this.#pendingPluginReloadReasons.add(reason);
    this.#flushPendingPluginReload();
  }

  dispose(): void {
    clearTimeout(this.#idleTimer);
  }

  #flushPendingPluginReload(): void {
    const { runtime } = this;
    const reasons = [...this.#pendingPluginReloadReasons];
    if (reasons.length === 0 || runtime.isClosed || runtime.hasRunningTurn) return;
    // Connectors change one after the other. One more reload covers all that changed during this one.
    if (this.#isReloadingPlugins) return;
    this.#pendingPluginReloadReasons.clear();
    this.#isReloadingPlugins = true;
    runtime
      .reloadPlugins()
      .then(
        () => runtime.log.info('Pending main session plugin reload flushed', { reasons }),
        (error: unknown) =>
          runtime.log.warn('Main session plugin reload failed', {
            reasons,
            error: errorMessage(error),
          }),
      )
      .finally(() => {
        this.#isReloadingPlugins = false;
        this.#flushPendingPluginReload();
      });
  }
}
