import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorName } from '#shared/errors.ts';
import { initAwarenessDir } from '../store/seeds.ts';
import { CloudMemoryIdentityPendingError, getCloudMemoryAccess } from '../cloud-memory-access.ts';
import { MemorySearchService } from '../search/memory-search-service.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { buildBootstrapSystemReminder, isPresent, loadBootstrapFiles } from './bootstrap-files.ts';
import { BootstrapHashTracker } from './bootstrap-hash-tracker.ts';
import { isMemoryManaged, renderChanges } from './change-reminders.ts';
import { refreshLocalInstructionsSafety } from './instructions-review.ts';
import { memoryPromptPolicy } from './memory-prompt-policy.ts';

const cloudSyncTimeoutMs = 2000;

const log = createCategoryLogger('AwarenessReminders');

/** Builds the reminders through which one session learns an agent's persona, instructions and memory. */
export class AwarenessManager {
  readonly agentName: string;
  readonly identity = new AwarenessIdentityContext();
  readonly hashTracker: BootstrapHashTracker;
  cachedBootstrapReminder = '';
  /** True once the session has been given its files. */
  initialized = false;

  constructor(agentName: string, sessionId: string) {
    this.agentName = agentName;
    this.hashTracker = new BootstrapHashTracker(agentName, sessionId, this.identity);
  }

  /** Returns everything that the agent should know, for a session that knows nothing yet. */
  rebuildBootstrapReminder(): Promise<string> {
    return this.withCloudInjection(() => this.#rebuildBootstrapReminderForCurrentIdentity());
  }

  /**
   * Continues a session of an earlier run. Returns what has changed since, or null if it is unknown what the
   * session was shown. It then needs `rebuildBootstrapReminder`.
   */
  initializeFromPersistedState(): Promise<string[] | null> {
    return this.withCloudInjection(() => this.#initializeFromPersistedStateForCurrentIdentity());
  }

  /** Returns what has changed since the session's last reminder. */
  getChangeReminders(): Promise<string[]> {
    return this.withCloudInjection(() => this.#getChangeRemindersForCurrentIdentity());
  }

  reset(): void {
    this.initialized = false;
    this.cachedBootstrapReminder = '';
  }

  /** Brings the local files up to date. An unreachable cloud memory leaves them as they are. */
  async syncCloudForInjection(): Promise<void> {
    await refreshLocalInstructionsSafety(this.agentName, this.identity);
    this.identity.assertCurrent();
    const service = getCloudMemoryAccess().getService(this.agentName);
    if (!service) return;
    try {
      await service.sync(false, 'injection', cloudSyncTimeoutMs);
    } catch (error) {
      if (error instanceof LocalIdentityError) throw error;
      this.identity.assertCurrent();
      log.warn('Cloud memory synchronization unavailable for bootstrap', {
        errorName: errorName(error),
      });
    }
  }

  /** Runs `work` and forgets what it has noticed if the cloud memory's identity becomes uncertain meanwhile. */
  async withCloudInjection<Result>(work: () => Promise<Result>): Promise<Result> {
    await getCloudMemoryAccess().whenReady?.(this.agentName);
    const service = getCloudMemoryAccess().getService(this.agentName);
    if (!service) return work();
    service.getDirectory();
    const restoreBaseline = this.hashTracker.captureBaseline();
    const { initialized } = this;
    try {
      const result = await work();
      service.getDirectory();
      return result;
    } catch (error) {
      if (error instanceof CloudMemoryIdentityPendingError) {
        try {
          service.getDirectory();
        } catch (reason) {
          if (!(reason instanceof CloudMemoryIdentityPendingError)) throw reason;
          reason.assertIdentity();
        }
        error.assertIdentity();
        this.initialized = initialized;
        restoreBaseline();
      }
      throw error;
    }
  }

  async #rebuildBootstrapReminderForCurrentIdentity(): Promise<string> {
    await this.syncCloudForInjection();
    this.identity.assertCurrent();
    await initAwarenessDir(this.agentName);
    // The baseline comes first, so that a file that changes meanwhile is reported with the next turn.
    this.hashTracker.initialize();
    const files = loadBootstrapFiles(this.agentName);
    this.cachedBootstrapReminder = buildBootstrapSystemReminder(files);
    await this.#appendMemoryReminder();
    this.identity.assertCurrent();
    MemorySearchService.getInstance(this.agentName).markDirty();
    const message = this.initialized
      ? 'Bootstrap reminder rebuilt (post-compact)'
      : 'Bootstrap reminder built';
    log.info(message, {
      files: files.filter(isPresent).length,
      length: this.cachedBootstrapReminder.length,
    });
    this.initialized = true;
    return this.cachedBootstrapReminder;
  }

  async #appendMemoryReminder(): Promise<void> {
    const store = MemoryStore.getInstance(this.agentName);
    await store.loadFromDisk();
    const core = store.formatCoreForSystemPrompt(
      memoryPromptPolicy.resolve().usageGuidance,
      getCloudMemoryAccess().getService(this.agentName)?.getCore(),
    );
    this.cachedBootstrapReminder = [this.cachedBootstrapReminder, core]
      .filter((text) => text !== '')
      .join('\n');
  }

  async #initializeFromPersistedStateForCurrentIdentity(): Promise<string[] | null> {
    await this.syncCloudForInjection();
    this.identity.assertCurrent();
    if (this.initialized) return [];
    if (!this.hashTracker.initializeFromPersisted()) {
      log.info('No persisted hash state found, will fall back to full initialize');
      return null;
    }
    const changes = this.hashTracker.detectChanges();
    this.initialized = true;
    if (changes.length === 0) {
      log.info('Resumed from persisted state, no file changes detected');
      return [];
    }
    log.info('Resumed from persisted state with file changes', {
      count: changes.length,
      changes: changes.map(({ name, type }) => ({ name, type })),
    });
    return renderChanges(changes);
  }

  async #getChangeRemindersForCurrentIdentity(): Promise<string[]> {
    await this.syncCloudForInjection();
    this.identity.assertCurrent();
    if (!this.initialized) return [];
    const changes = this.hashTracker.detectChanges();
    if (changes.length === 0) return [];
    MemorySearchService.getInstance(this.agentName).markDirty();
    if (changes.some(({ name }) => isMemoryManaged(name))) {
      await MemoryStore.getInstance(this.agentName).loadFromDisk();
    }
    return renderChanges(changes);
  }
}
