import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getManagedSkillsDir, pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getSkillService } from './skill-service.ts';
import { watchDirectories } from '../skills/watcher/watch-directories.ts';

interface Deps {
  managedDirectory: string;
  /** Returns the managed directory where all accounts share their skills. */
  getPersonalDirectory: (scope: LocalIdentityScope) => string;
  identity: {
    getLocalIdentityStatus: () => { state: string; scope?: LocalIdentityScope };
    onLocalIdentityStatusChanged: (listener: () => void) => Dispose;
  };
  /** Returns whether a migration is moving the user's files. */
  isAdmissionBlocked: () => boolean;
  isScopeActive: (scope: LocalIdentityScope) => boolean;
  watch: typeof watchDirectories;
  onSkillsChanged: () => void;
  /** An editor or a copy causes many events at once, which count as one change. */
  quietPeriodMs?: number;
  log: CategoryLogger;
}

interface Request {
  key: string;
  roots: string[];
  isCurrent: () => boolean;
}

/** Announces the changes that the user and other programs make to the skill folders of the current identity. */
export class SkillDirectoryWatcher {
  readonly #deps: Deps;
  #isRunning = false;
  #requested: Request | undefined;
  /** All starts and closes of the watcher run on this chain, so that they never overlap. */
  #reconciled: Promise<void> = Promise.resolve();
  #close: Dispose | undefined;
  #pending: { timer: NodeJS.Timeout; announce: () => void } | undefined;
  readonly #pauses = new Set<Promise<unknown>>();
  /** True if a change was noticed during a pause. */
  #isChangeHeld = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Watches until the returned function is called, and follows the signed-in identity. */
  start(): () => Promise<void> {
    this.#isRunning = true;
    const unbind = this.#bindSkillDirectoryWatcherIdentityLifecycle();
    return async () => {
      this.#isRunning = false;
      unbind();
      this.#cancelPending();
      await this.#reconciled.catch(() => {});
      this.#stopWatching();
      this.#requested = undefined;
    };
  }

  /** Watches the folders of the current identity. Resolves once the watcher has changed over. */
  refreshSkillDirectoryWatcher(): Promise<void> {
    const request = this.#createRequest();
    if (request.key === this.#requested?.key) return this.#reconciled;
    this.#requested = request;
    this.#cancelPending();
    this.#reconciled = this.#reconciled.catch(() => {}).then(() => this.#reconcile(request));
    return this.#reconciled;
  }

  /** Announces a change that is still waiting for others, so that the next turn has the current skills. */
  announcePendingChange(): void {
    this.#pending?.announce();
  }

  /** Runs work that writes many skill files, and announces them as one change at its end. */
  async withSkillDirectoryWatcherPaused<Result>(
    directory: string,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const running = work();
    this.#pauses.add(running);
    try {
      return await running;
    } finally {
      this.#pauses.delete(running);
      const isWatched = this.#requested?.roots.some((root) => isPathInside(root, directory));
      if (isWatched || this.#isChangeHeld) this.#noteChange();
    }
  }

  #bindSkillDirectoryWatcherIdentityLifecycle(): Dispose {
    const { identity, log } = this.#deps;
    const refresh = (): void => {
      this.refreshSkillDirectoryWatcher().catch((error: unknown) => {
        log.warn('Skill watcher identity refresh failed', { error: errorMessage(error) });
      });
    };
    const unbind = identity.onLocalIdentityStatusChanged(refresh);
    refresh();
    return unbind;
  }

  #createRequest(): Request {
    const { managedDirectory, getPersonalDirectory, identity } = this.#deps;
    const status = identity.getLocalIdentityStatus();
    const active = status.state === 'active' ? status.scope : undefined;
    const personal = active && getPersonalDirectory(active);
    const scope = personal === managedDirectory ? undefined : active;
    const own = scope && personal ? [personal] : [];
    const roots = this.#deps.isAdmissionBlocked() ? [] : [managedDirectory, ...own];
    return {
      key: JSON.stringify([roots, scope]),
      roots,
      isCurrent: () => !scope || this.#deps.isScopeActive(scope),
    };
  }

  async #reconcile(request: Request): Promise<void> {
    while (this.#pauses.size > 0) await Promise.allSettled(this.#pauses);
    if (!this.#isRunning || this.#requested !== request) return;
    try {
      this.#stopWatching();
      if (request.roots.length === 0) return;
      const { watch, log } = this.#deps;
      this.#close = await watch(request.roots, () => this.#noteChange(), log);
    } catch (error) {
      // The next refresh with the same folders tries again.
      if (this.#requested === request) this.#requested = undefined;
      throw error;
    }
  }

  #stopWatching(): void {
    this.#close?.();
    this.#close = undefined;
  }

  #noteChange(): void {
    this.#isChangeHeld = this.#pauses.size > 0;
    if (!this.#isRunning || this.#isChangeHeld) return;
    this.#cancelPending();
    const request = this.#requested;
    const announce = (): void => {
      this.#cancelPending();
      if (request?.isCurrent()) this.#deps.onSkillsChanged();
    };
    const timer = setTimeout(announce, this.#deps.quietPeriodMs ?? 200).unref();
    this.#pending = { timer, announce };
  }

  #cancelPending(): void {
    clearTimeout(this.#pending?.timer);
    this.#pending = undefined;
  }
}

let watcher: SkillDirectoryWatcher | undefined;

export function getSkillDirectoryWatcher(): SkillDirectoryWatcher {
  watcher ??= new SkillDirectoryWatcher({
    managedDirectory: getManagedSkillsDir(),
    getPersonalDirectory: ({ identityKey }) => pathManager.getPersonalSkillsDir(identityKey),
    identity: getAuthManagerV2(),
    isAdmissionBlocked: () => businessAdmission.isBlocked(),
    isScopeActive(scope) {
      try {
        assertLocalIdentityScope(scope);
        return true;
      } catch {
        return false;
      }
    },
    watch: watchDirectories,
    onSkillsChanged: () => getSkillService().announceChange(),
    log: createCategoryLogger('SkillWatcher'),
  });
  return watcher;
}

/** Runs work that writes many skill files, and announces them as one change at its end. */
export function withSkillDirectoryWatcherPaused<Result>(
  directory: string,
  work: () => Promise<Result>,
): Promise<Result> {
  return getSkillDirectoryWatcher().withSkillDirectoryWatcherPaused(directory, work);
}
