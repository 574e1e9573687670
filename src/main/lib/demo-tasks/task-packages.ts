import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { withDataImportExclusiveLock } from '#main/lib/data/imports/import-lock.ts';
import { errorName } from '#shared/errors.ts';
import { isCurrent, toTaskPackageImportError } from './errors.ts';
import { type PackageImportDeps, runTaskPackageImport } from './package-import.ts';
import {
  type ResolvedOrigin,
  resolveTaskPackageOrigin,
  verifyTaskPackageIntegrity,
} from './package-origin.ts';
import type {
  ImportedTarget,
  TaskPackageImportOptions,
  TaskPackageIntegrity,
  TaskPackageOrigin,
} from './types.ts';

interface Deps extends PackageImportDeps {
  getFetch: () => typeof globalThis.fetch;
  /** Returns what changes with each sign-in and account. */
  describeAccount: () => string;
}

interface Prefetch {
  job: Promise<ResolvedOrigin>;
  assertCurrent: () => void;
  cancellation: AbortController;
}

/** Downloads packages of finished tasks and imports them for the current identity. */
export class TaskPackages {
  readonly #deps: Deps;
  readonly #prefetched = new Map<string, Prefetch>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Downloads a package ahead. The next import with this key takes it. */
  async prefetchTaskPackage(
    prefetchKey: string,
    origin: TaskPackageOrigin,
    expectedIntegrity: TaskPackageIntegrity,
    assertCurrent: () => void,
  ): Promise<void> {
    assertCurrent();
    // Nobody takes the packages of an earlier identity or promotion.
    this.#discardPrefetched((one) => !isCurrent(one.assertCurrent));
    let prefetch = this.#prefetched.get(prefetchKey);
    if (!prefetch) {
      const cancellation = new AbortController();
      const options = { expectedIntegrity, signal: cancellation.signal };
      const job = this.#prefetch(origin, options, assertCurrent);
      prefetch = { job, assertCurrent, cancellation };
      this.#prefetched.set(prefetchKey, prefetch);
    }
    try {
      await prefetch.job;
    } catch (error) {
      if (this.#prefetched.get(prefetchKey) === prefetch) this.#prefetched.delete(prefetchKey);
      throw error;
    }
  }

  #discardPrefetched(isUnwanted: (prefetch: Prefetch) => boolean = () => true): void {
    for (const [key, prefetch] of this.#prefetched) {
      if (!isUnwanted(prefetch)) continue;
      this.#prefetched.delete(key);
      prefetch.cancellation.abort();
      prefetch.job.then(({ dispose }) => dispose()).catch(() => {});
    }
  }

  async #prefetch(
    origin: TaskPackageOrigin,
    options: { expectedIntegrity: TaskPackageIntegrity; signal: AbortSignal },
    assertCurrent: () => void,
  ): Promise<ResolvedOrigin> {
    assertCurrent();
    const fetch = this.#deps.getFetch();
    const resolved = await resolveTaskPackageOrigin(origin, { fetch, ...options });
    try {
      await verifyTaskPackageIntegrity(resolved.packagePath, options.expectedIntegrity);
      assertCurrent();
      return resolved;
    } catch (error) {
      await resolved.dispose();
      this.#deps.log.warn('Task package prefetch discarded', { errorName: errorName(error) });
      throw error;
    }
  }

  /**
   * Imports a package. Throws a `TaskPackageImportError`, or the `LocalIdentityError` once the identity has changed, even
   * if everything was written before.
   */
  async importTaskPackage(
    origin: TaskPackageOrigin,
    options: TaskPackageImportOptions,
  ): Promise<{ targets: ImportedTarget[] }> {
    options.beforeImport();
    const scope = captureLocalIdentityScope(getChatIdentityScope());
    const account = this.#deps.describeAccount();
    const assertIdentity = (): void => {
      assertLocalIdentityScope(scope);
      if (options.independentIdentity && this.#deps.describeAccount() !== account) {
        throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
      }
    };
    const beforeImport = (): void => {
      assertIdentity();
      options.beforeImport();
    };
    try {
      return await runWithChatIdentityScope(scope, () =>
        this.#import(origin, { ...options, beforeImport }),
      );
    } catch (error) {
      if (error instanceof LocalIdentityError) throw error;
      const failure = toTaskPackageImportError(error);
      const { code, message } = failure;
      this.#deps.log.error('Task package import failed', {
        code,
        origin: describeOrigin(origin),
        message,
      });
      throw failure;
    } finally {
      assertIdentity();
    }
  }

  async #import(
    origin: TaskPackageOrigin,
    options: TaskPackageImportOptions,
  ): Promise<{ targets: ImportedTarget[] }> {
    const { beforeImport, expectedIntegrity } = options;
    const resolved =
      (await this.#takePrefetched(options.prefetchKey)) ??
      (await resolveTaskPackageOrigin(origin, { ...options, fetch: this.#deps.getFetch() }));
    try {
      if (expectedIntegrity) {
        await verifyTaskPackageIntegrity(resolved.packagePath, expectedIntegrity);
      }
      beforeImport();
      const result = await withDataImportExclusiveLock(async () => {
        beforeImport();
        return runTaskPackageImport(resolved.packagePath, options, this.#deps);
      });
      // The others were downloaded only because the user might have chosen them.
      if (options.prefetchKey !== undefined) this.#discardPrefetched();
      return result;
    } finally {
      await resolved.dispose();
    }
  }

  async #takePrefetched(key: string | undefined): Promise<ResolvedOrigin | undefined> {
    if (key === undefined) return undefined;
    const prefetch = this.#prefetched.get(key);
    this.#prefetched.delete(key);
    // After a failed download, the import tries again.
    return prefetch?.job.catch(() => undefined);
  }
}

/** Leaves out the query, which may hold a signature. */
function describeOrigin(origin: TaskPackageOrigin): string {
  if (origin.kind === 'file') return 'file';
  return URL.canParse(origin.url) ? `url ${new URL(origin.url).host}` : 'url';
}
