import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { QueryRuntime } from './query-runtime.ts';
import { buildDirectoryAccessReminder } from './reminders.ts';

const idleTimeoutMs = 30 * 60_000;

interface RuntimeEntryOptions {
  policySignature: string | undefined;
  buildEnvironmentReminder: () => string;
  onIdle: () => void;
}

/** Holds a runtime between turns, with its directories, its deferred plugin reload and its idle timer. */
export class RuntimeEntry {
  readonly runtime: QueryRuntime;
  readonly policySignature: string | undefined;
  readonly #options: RuntimeEntryOptions;
  /** The requested paths that the agent has accepted. */
  readonly #addedDirectories = new Set<string>();
  /** The paths of the last addition. Those that the agent refused are retried with the next one. */
  #pendingDirectoryAdds: string[] = [];
  readonly #directoryAdds = new KeyedMutex();
  #directoryReminder: string | undefined;
  #idleTimer: NodeJS.Timeout | undefined;
  #needsPluginReload = false;

  constructor(runtime: QueryRuntime, options: RuntimeEntryOptions) {
    this.runtime = runtime;
    this.policySignature = options.policySignature;
    this.#options = options;
    this.noteActivity();
  }

  /** Runs a deferred plugin reload if no turn is running, and restarts the idle timer. */
  noteActivity(): void {
    this.#flushPluginReload();
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => {
      const { hasRunningTurn, hasBackgroundTasks } = this.runtime;
      if (!hasRunningTurn && !hasBackgroundTasks) this.#options.onIdle();
    }, idleTimeoutMs).unref();
  }

  /** Queues the reminders that hold for the whole session: the user's environment and the open directories. */
  enqueueSessionReminders(): void {
    this.runtime.addReminder(this.#options.buildEnvironmentReminder());
    if (this.#directoryReminder) this.runtime.addReminder(this.#directoryReminder);
  }

  /** Opens the new directories and those refused earlier. Returns null if there was nothing to open. */
  addDirectories(directories: readonly string[]): Promise<{ failed: string[] } | null> {
    return this.#directoryAdds.run(this.runtime.subChatId, () => this.#addDirectories(directories));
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
    if (result.added.length > 0) {
      // The SDK lists the working directory first.
      const [cwd = '', ...additional] = result.directories;
      this.#directoryReminder = buildDirectoryAccessReminder(cwd, additional);
      this.runtime.addReminder(this.#directoryReminder);
    }
    return { failed: result.failed.map(({ path }) => path) };
  }

  /** Reloads the plugins now, or after the running turn. */
  reloadPlugins(): void {
    this.#needsPluginReload = true;
    this.#flushPluginReload();
  }

  dispose(): void {
    clearTimeout(this.#idleTimer);
  }

  #flushPluginReload(): void {
    const { runtime } = this;
    if (!this.#needsPluginReload || runtime.isClosed || runtime.hasRunningTurn) return;
    this.#needsPluginReload = false;
    runtime.reloadPlugins().catch((error: unknown) => {
      runtime.log.warn('Main session plugin reload failed', { error: errorMessage(error) });
    });
  }
}
