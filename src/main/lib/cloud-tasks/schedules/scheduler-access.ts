import { cloudIdSchema } from '#shared/cloud-tasks/cloud-records.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudContext, CloudLease } from '../connection/cloud-context.ts';
import { SchedulerReadCache } from './read-cache.ts';
import { requestScheduler, type SchedulerRequest } from './scheduler-client.ts';
import { SchedulerError } from './scheduler-error.ts';

export interface SchedulerCredential {
  lease: CloudLease;
  owner: { userId: string };
  apiBaseUrl: string;
  revision: number;
  epoch: string;
}

export const keptCodes = ['AUTH_REQUIRED', 'NETWORK_UNAVAILABLE', 'IDENTITY_NOT_READY'] as const;

export interface AccessDeps {
  context: Pick<
    CloudContext,
    'acquireSchedulerCredential' | 'getCredentialRevision' | 'getScopeSnapshot' | 'isCurrent'
  >;
  /** Returns undefined if the deployment has no scheduler. */
  configuration: () => { apiBaseUrl: string } | undefined;
  fetch: typeof globalThis.fetch;
}

/** Calls the scheduler for one window and one cloud scope. A call fails once either has changed. */
export class SchedulerAccess {
  readonly #deps: AccessDeps;
  readonly #cache: SchedulerReadCache;
  /** The epoch of each registered window. */
  readonly #windows = new Map<string, string>();
  #configuration: { apiBaseUrl?: string; revision: number } = { revision: 0 };
  #isDisposed = false;

  constructor(deps: AccessDeps, now: () => number) {
    this.#deps = deps;
    this.#cache = new SchedulerReadCache(now);
  }

  get windows(): ReadonlyMap<string, string> {
    return this.#windows;
  }

  /** Returns the scope in which windows can act now, or undefined after the end. */
  get scope(): CloudScope | undefined {
    return this.#isDisposed ? undefined : this.#deps.context.getScopeSnapshot().scope;
  }

  registerWindow(window: string, epoch: string): void {
    this.#windows.set(window, epoch);
  }

  closeWindow(window: string): void {
    this.#windows.delete(window);
  }

  /** Forgets earlier answers, because something may have changed. */
  invalidate(): void {
    this.#cache.invalidate();
  }

  dispose(): void {
    this.#isDisposed = true;
  }

  /** Throws unless the window may still act in the scope. */
  guard(window: string, scope: CloudScope, epoch?: string): void {
    const snapshot = this.#deps.context.getScopeSnapshot();
    if (this.#isDisposed || !sameCloudScope(scope, snapshot.scope))
      throw new SchedulerError('STALE_CONTEXT');
    const current = this.#windows.get(window);
    if (current === undefined) throw new SchedulerError('FORBIDDEN');
    if (epoch !== undefined && epoch !== current) throw new SchedulerError('ABORTED');
    if (!snapshot.ready) throw new SchedulerError('IDENTITY_NOT_READY');
  }

  async acquire(
    window: string,
    scope: CloudScope,
    signal?: AbortSignal,
  ): Promise<SchedulerCredential> {
    this.guard(window, scope);
    const epoch = this.#windows.get(window)!;
    const { apiBaseUrl, revision } = this.requireConfiguration();
    const result = await this.#deps.context.acquireSchedulerCredential(scope, signal);
    this.guard(window, scope, epoch);
    if (signal?.aborted || result.kind === 'aborted') throw new SchedulerError('ABORTED');
    if (result.kind === 'not-ready') throw new SchedulerError('IDENTITY_NOT_READY');
    if (result.kind === 'error')
      throw new SchedulerError(keptCodes.find((code) => code === result.code) ?? 'STALE_CONTEXT');
    const { lease, owner } = result;
    if (this.#readConfiguration().revision !== revision || !this.#deps.context.isCurrent(lease))
      throw new SchedulerError('STALE_CONTEXT');
    if (!cloudIdSchema.safeParse(owner.userId).success)
      throw new SchedulerError('IDENTITY_NOT_READY');
    return { lease, owner, apiBaseUrl, revision, epoch };
  }

  /** Runs a read and returns its result, unless what it depended on has changed. */
  async #readDirectory<Result>(
    window: string,
    scope: CloudScope,
    read: () => Promise<Result>,
  ): Promise<Result> {
    this.guard(window, scope);
    const { revision } = this.requireConfiguration();
    const epoch = this.#windows.get(window);
    const credentialRevision = this.#deps.context.getCredentialRevision();
    const result = await read();
    this.guard(window, scope, epoch);
    const configuration = this.#readConfiguration();
    const isSame =
      configuration.apiBaseUrl !== undefined &&
      configuration.revision === revision &&
      this.#deps.context.getCredentialRevision() === credentialRevision;
    if (!isSame) throw new SchedulerError('STALE_CONTEXT');
    return result;
  }

  /** Reads from the scheduler. In the background, an answer may be a few seconds old. */
  async read<Result extends object>(
    window: string,
    scope: CloudScope,
    { background, ...request }: Omit<SchedulerRequest, 'method'> & { background?: boolean },
    decode: (body: unknown) => Result,
  ): Promise<Result> {
    // The token may be renewed here, which would look like a change during the read.
    const credential = await this.acquire(window, scope, request.signal);
    return this.#readDirectory(window, scope, async () => {
      const { owner, apiBaseUrl } = credential;
      const key = JSON.stringify([scope, owner.userId, apiBaseUrl, request.path, request.query]);
      const cached = background ? this.#cache.get(key) : undefined;
      if (cached) return cached as Result;
      const { epoch } = this.#cache;
      const result = decode(await this.send(credential, { ...request, method: 'GET' }));
      if (background) this.#cache.set(key, result, epoch);
      return result;
    });
  }

  send({ apiBaseUrl, lease }: SchedulerCredential, request: SchedulerRequest): Promise<unknown> {
    return requestScheduler({ apiBaseUrl, token: lease.token }, request, this.#deps.fetch);
  }

  requireConfiguration(): { apiBaseUrl: string; revision: number } {
    const { apiBaseUrl, revision } = this.#readConfiguration();
    if (apiBaseUrl === undefined) throw new SchedulerError('CAPABILITY_UNAVAILABLE');
    return { apiBaseUrl, revision };
  }

  /** Counts each change of the configuration. */
  #readConfiguration(): { apiBaseUrl?: string; revision: number } {
    const apiBaseUrl = this.#deps.configuration()?.apiBaseUrl;
    const { revision } = this.#configuration;
    if (apiBaseUrl !== this.#configuration.apiBaseUrl) {
      this.#configuration = { apiBaseUrl, revision: revision + 1 };
      this.#cache.invalidate();
    }
    return this.#configuration;
  }
}
