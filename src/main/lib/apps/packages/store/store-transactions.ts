import { randomUUID } from 'node:crypto';
import { mkdir, rename } from 'node:fs/promises';
import path from 'node:path';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { OperationJournal, UninstallJournal } from './journal.ts';
import type { AppPackageStore } from './package-store.ts';
import { storeError } from './store-files.ts';

const maxAllocationAttempts = 32;

interface RecoveryIssue {
  /**
   * "recovery" is a change that could be neither finished nor undone. "set-aside" is one that nobody can understand: its
   * files are kept, and it is in nobody's way. "staging-cleanup" are files that are left over.
   */
  readonly kind: 'recovery' | 'set-aside' | 'staging-cleanup';
  readonly appId?: string;
  readonly message: string;
}

export interface TransactionOptions {
  /** Holds a folder for each application, with what it has stored. */
  readonly dataRoot: string;
  readonly logger: Pick<CategoryLogger, 'info' | 'warn'>;
  /** Called at named points of a change, so that tests can interrupt it there. */
  readonly injectFault?: (
    point: string,
    appId: string,
    operationId: string,
  ) => void | Promise<void>;
}

/** The changes of the store that are under way, each with a directory of its own, so that a later start can finish or undo them. */
export class StoreTransactions {
  readonly #store: AppPackageStore;
  readonly #options: TransactionOptions;
  #issues: readonly RecoveryIssue[] = [];

  constructor(store: AppPackageStore, options: TransactionOptions) {
    this.#store = store;
    this.#options = options;
  }

  /** Creates the directory of a new change. */
  async allocate(isIncoming: boolean): Promise<{ operationId: string; directory: string }> {
    for (let attempt = 0; attempt < maxAllocationAttempts; attempt += 1) {
      const operationId = randomUUID();
      if (!(await this.#store.operationDirectoryAvailable(operationId))) continue;
      const directory = this.#store.operationDirectory(operationId, isIncoming);
      try {
        await mkdir(directory, { mode: 0o700 });
        return { operationId, directory };
      } catch (error) {
        if (errorCode(error) !== 'EEXIST') throw error;
      }
    }
    const message = '无法分配未占用的事务目录。';
    throw storeError('APP_PACKAGE_STORE_IO_FAILED', 'state', message, {
      details: { retryable: true },
    });
  }

  async reach(point: string, { appId, operationId }: OperationJournal): Promise<void> {
    await this.#options.injectFault?.(point, appId, operationId);
  }

  /** Ends a change that has taken effect. What fails here is repeated at the next start. */
  async complete(directory: string, journal: OperationJournal): Promise<void> {
    const committed = { ...journal, phase: 'state-committed' } as const;
    await this.#store.writeJournal(directory, committed).catch((error: unknown) => {
      this.#options.logger.warn('Failed to write the journal of a finished change', { error });
    });
    await this.reach(`${journal.operation}:after-state-committed`, journal);
    await this.cleanUp(directory);
  }

  async cleanUp(directory: string): Promise<void> {
    await this.#store.removeTransaction(directory).catch((error: unknown) => {
      this.#options.logger.warn('Failed to remove the files of a finished change', { error });
    });
  }

  /** Finishes removals of an application that is about to be installed again, so that they cannot take its new data. */
  async finishRemovals(appId: string): Promise<void> {
    for (const directory of await this.#store.listOperationDirectories()) {
      const journal = await this.#store.readJournal(directory).catch(() => undefined);
      if (journal?.operation !== 'uninstall' || journal.appId !== appId) continue;
      await this.#recoverUninstallTransaction(directory, journal);
      await this.complete(directory, journal);
    }
  }

  /** Moves the data of an application to where it is deleted together with the operation. */
  async moveDataInto(directory: string, appId: string): Promise<void> {
    const data = path.join(this.#options.dataRoot, appId);
    await renameWithRetry(data, path.join(directory, 'data')).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
  }

  /** Finishes or undoes the changes that were interrupted. Returns what could not be recovered. */
  async recover(): Promise<readonly RecoveryIssue[]> {
    const issues: RecoveryIssue[] = [];
    for (const directory of await this.#store.listOperationDirectories()) {
      let journal: OperationJournal | undefined;
      try {
        journal = await this.#store.readJournal(directory);
        // An installation has either changed the registry or not. Files that it has left are old versions.
        if (journal?.operation === 'uninstall')
          await this.#recoverUninstallTransaction(directory, journal);
      } catch (error) {
        issues.push(await this.#setAside(directory, journal?.appId, errorMessage(error)));
        continue;
      }
      try {
        await this.#store.removeTransaction(directory);
      } catch (error) {
        issues.push({ kind: 'staging-cleanup', message: errorMessage(error) });
      }
    }
    this.#issues = issues;
    return issues;
  }

  /** Returns whether a change could be neither finished nor undone. */
  get isBlocked(): boolean {
    return this.#issues.some(({ kind }) => kind === 'recovery');
  }

  /** Throws if an earlier change of the application could not be recovered. */
  assertWritable(appId: string): void {
    const issue = this.#issues.find(
      (candidate) =>
        candidate.kind === 'recovery' &&
        (candidate.appId ?? appId).toLowerCase() === appId.toLowerCase(),
    );
    if (!issue) return;
    const message = '应用存在尚未解决的恢复事务，拒绝开始新的写操作。';
    throw storeError('APP_PACKAGE_RECOVERY_REQUIRED', 'recover', message, {
      details: { appId, retryable: true },
      cause: issue.message,
    });
  }

  /** Throws if the registry contradicts the journal. */
  async #recoverUninstallTransaction(
    directory: string,
    { appId, phase, previousApp, suppressBuiltinInstall, removeData }: UninstallJournal,
  ): Promise<'rolled-back' | 'committed'> {
    const registry = await this.#store.readRegistry();
    const { apps, rejectedApps, builtinInstallSuppressions } = registry;
    const damage = rejectedApps.get(appId);
    if (damage) throw new Error(damage.message);
    const current = apps.get(appId);
    if (current) {
      if (current.operationId === previousApp.operationId) return 'rolled-back';
      // The application was removed and then installed again.
      if (phase === 'state-committed') return 'committed';
      throw new Error('卸载恢复时当前版本已被其他操作修改。');
    }
    if (suppressBuiltinInstall && !builtinInstallSuppressions?.includes(appId)) {
      throw new Error('卸载状态已提交，但内置应用主动移除选择缺失。');
    }
    // Later data is that of another installation.
    if (removeData && phase === 'prepared') await this.moveDataInto(directory, appId);
    return 'committed';
  }

  /** Keeps the files of a change that cannot be recovered, out of the way of further changes. */
  async #setAside(
    directory: string,
    appId: string | undefined,
    message: string,
  ): Promise<RecoveryIssue> {
    const issue = { message, ...(appId !== undefined && { appId }) };
    try {
      await rename(directory, await this.#store.reserveSetAsidePath(directory));
      return { kind: 'set-aside', ...issue };
    } catch {
      return { kind: 'recovery', ...issue };
    }
  }
}
