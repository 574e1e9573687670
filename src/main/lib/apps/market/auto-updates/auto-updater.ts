import { randomUUID } from 'node:crypto';
import { isAppVersion, compareRuntimeVersions } from '#shared/apps/versions.ts';
import { linkedAbort, untilAborted } from '#shared/async/abort.ts';
import { CodedError, errorCode, errorName } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { InstallationRecord } from '../../packages/store/installation-record.ts';
import type { AppPackageDownloader, AppRelease, AppReleaseSource } from '../market-ports.ts';
import type { AutoUpdateSnapshot } from '../update-policy.ts';

export type AutoUpdateReason =
  | 'policy-disabled'
  | 'app-not-selected'
  | 'policy-changed'
  | 'context-changed'
  | 'installation-changed'
  | 'invalid-response'
  | 'source-unverified'
  | 'invalid-upgrade'
  /** The new version may do more than the installed one, which the user has to allow. */
  | 'consent-required'
  | 'archive-limit'
  | 'timeout';

/** Says why an application is not updated now. */
export class AutoUpdateDecisionError extends CodedError {
  readonly reason: AutoUpdateReason;

  constructor(reason: AutoUpdateReason) {
    super('APP_AUTO_UPDATE_REFUSED', { message: reason });
    this.reason = reason;
  }
}

/** For whom, and from where, applications are updated. */
export interface AutoUpdateContext {
  readonly enabled: boolean;
  readonly ready: boolean;
  readonly admissionEnabled: boolean;
  readonly identityKey?: string;
  /** Changes with each sign-in. */
  readonly identityGeneration?: string;
  readonly sourceId?: string;
  readonly sourceRevision: string;
  readonly source: Pick<AppReleaseSource, 'query'>;
  readonly downloader: AppPackageDownloader;
}

export type CapturedContext = AutoUpdateContext & { readonly policy: AutoUpdateSnapshot };

/** The version that an update replaces. */
export type UpdateBaseline = Pick<
  InstallationRecord,
  'appId' | 'installationId' | 'operationId' | 'version' | 'archiveSha256'
>;

export type StableRelease = Omit<AppRelease, 'notes'>;

export interface AutoUpdaterDeps {
  readonly readContext: () => AutoUpdateContext;
  readonly readPolicy: () => AutoUpdateSnapshot;
  /** Returns the installed applications that this group updates. */
  readonly readInstalled: () => readonly UpdateBaseline[];
  /** Throws if the runtime cannot run a package with this `manifest.json`. */
  readonly assertRuntimeCompatibility: (rawManifest: unknown) => void;
  readonly logger: Pick<CategoryLogger, 'info'>;
  readonly now?: () => number;
}

export interface AutoUpdateLimits {
  readonly maxArchiveBytes: number;
  readonly maxAppsPerRun: number;
  readonly intervalMs: number;
  readonly operationTimeoutMs: number;
  readonly startupTimeoutMs: number;
  readonly candidateTtlMs: number;
  readonly initialDelayMs: number;
}

const hourMs = 3_600_000;

const defaultLimits: AutoUpdateLimits = {
  maxArchiveBytes: 256 * 1024 ** 2,
  maxAppsPerRun: 16,
  intervalMs: 6 * hourMs,
  operationTimeoutMs: 60_000,
  startupTimeoutMs: 8000,
  candidateTtlMs: 7 * 24 * hourMs,
  initialDelayMs: 30_000,
};

export type RunPhase = 'startup' | 'periodic';

interface Run {
  readonly trace: Record<string, unknown> & { readonly startedAt: number };
  readonly ended: Promise<void>;
}

export interface RunScope {
  readonly signal: AbortSignal;
  /** Ends with `advanceEpoch`. */
  readonly epoch: number;
  /** Runs a step that must not be given up in the middle, such as an installation. */
  readonly commit: <Result>(step: () => Promise<Result>) => Promise<Result>;
}

/** Decides which updates are installed without asking the user, and logs every decision. */
export class AppAutoUpdater {
  readonly limits: AutoUpdateLimits;
  readonly #deps: AutoUpdaterDeps;
  readonly #now: () => number;
  #epoch = 0;
  #run: Run | undefined;

  constructor(deps: AutoUpdaterDeps, limits: Partial<AutoUpdateLimits> = {}) {
    this.limits = { ...defaultLimits, ...limits };
    const { initialDelayMs, ...positive } = this.limits;
    if (!Number.isSafeInteger(initialDelayMs) || initialDelayMs < 0) {
      throw new RangeError('Invalid auto-update initial delay');
    }
    for (const [name, value] of Object.entries(positive)) {
      if (!Number.isSafeInteger(value) || value <= 0) throw new TypeError(`Invalid ${name}`);
    }
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Invalidates the run that is under way. */
  advanceEpoch(): void {
    this.#epoch += 1;
  }

  /** Returns undefined, and logs why, if nothing may be updated now. */
  captureContext(): CapturedContext | undefined {
    const context = this.#deps.readContext();
    const policy = this.#deps.readPolicy();
    const { identityGeneration, sourceRevision } = context;
    if (this.#run) {
      const { generation: policyGeneration, source: policySource } = policy;
      const facts = { identityGeneration, sourceRevision, policyGeneration, policySource };
      Object.assign(this.#run.trace, facts);
    }
    if (!policy.enabled || policy.allowedAppIds.length === 0) {
      const reason = policy.enabled ? 'app-not-selected' : 'policy-disabled';
      this.log('inactive', { reason, policyReason: policy.reason });
      return undefined;
    }
    const { enabled, ready, admissionEnabled, identityKey, sourceId } = context;
    if (!enabled || !ready || !admissionEnabled || !identityKey || !sourceId) {
      this.log('inactive', { reason: enabled ? 'not-ready' : 'disabled' });
      return undefined;
    }
    return { ...context, policy };
  }

  /** Throws unless everything that has led to an update still holds. Call it before each step. */
  assertCurrent(captured: CapturedContext, app: UpdateBaseline, epoch: number): void {
    const policy = this.#deps.readPolicy();
    if (!policy.enabled) throw new AutoUpdateDecisionError('policy-disabled');
    if (!isSelected(policy, app)) throw new AutoUpdateDecisionError('app-not-selected');
    if (policy.generation !== captured.policy.generation) {
      throw new AutoUpdateDecisionError('policy-changed');
    }
    const context = this.#deps.readContext();
    const isSame =
      epoch === this.#epoch &&
      context.enabled &&
      context.ready &&
      context.admissionEnabled &&
      context.identityKey === captured.identityKey &&
      context.identityGeneration === captured.identityGeneration &&
      context.sourceId === captured.sourceId &&
      context.sourceRevision === captured.sourceRevision &&
      context.source === captured.source &&
      context.downloader === captured.downloader;
    if (!isSame) throw new AutoUpdateDecisionError('context-changed');
    if (!this.#deps.readInstalled().some((installed) => isSameVersion(installed, app))) {
      throw new AutoUpdateDecisionError('installation-changed');
    }
  }

  /** Returns the release that the source offers for an installed application, if any. */
  async query(
    { source }: CapturedContext,
    { appId, version, archiveSha256 }: UpdateBaseline,
    signal: AbortSignal,
  ): Promise<AppRelease | undefined> {
    const installed = { version, archiveSha256 };
    const [result] = await source.query([{ appId, installed }], { signal });
    if (result?.appId !== appId) throw new AutoUpdateDecisionError('invalid-response');
    const { status, reason, baselineEvidence: evidence, release } = result;
    if (status !== 'available') {
      this.log('no-candidate', { appId, status, ...(reason && { reason }) });
      return undefined;
    }
    const isRecognized =
      evidence?.recognized === true &&
      evidence.version === version &&
      evidence.archiveSha256 === archiveSha256;
    if (!isRecognized) throw new AutoUpdateDecisionError('source-unverified');
    return release;
  }

  /** Returns the release if it is a newer version that fits. */
  stableRelease(release: AppRelease, { appId, version }: UpdateBaseline): StableRelease {
    const { releaseId, archiveSha256, sizeBytes, nkappRawMeta } = release;
    const isConsistent =
      nkappRawMeta.id === appId &&
      nkappRawMeta.version === release.version &&
      isAppVersion(release.version) &&
      /^[\da-f]{64}$/.test(archiveSha256);
    if (!isConsistent) throw new AutoUpdateDecisionError('invalid-response');
    if (!isAppVersion(version) || compareRuntimeVersions(release.version, version) <= 0) {
      throw new AutoUpdateDecisionError('invalid-upgrade');
    }
    const isAllowedSize =
      Number.isSafeInteger(sizeBytes) && sizeBytes > 0 && sizeBytes <= this.limits.maxArchiveBytes;
    if (!isAllowedSize) throw new AutoUpdateDecisionError('archive-limit');
    this.#deps.assertRuntimeCompatibility(nkappRawMeta);
    return {
      ...(releaseId !== undefined && { releaseId }),
      version: release.version,
      archiveSha256,
      sizeBytes,
      nkappRawMeta: structuredClone(nkappRawMeta),
    };
  }

  /**
   * Runs the task, unless another run is under way, and resolves when that one ends. Never rejects. A run at the start of
   * the application ends after its budget; only a step that commits something is waited for.
   */
  run(phase: RunPhase, task: (scope: RunScope) => Promise<void>, budgetMs?: number): Promise<void> {
    if (this.#run) return this.#run.ended;
    const trace = { updateId: randomUUID(), phase, startedAt: this.#now() };
    const ended = Promise.resolve()
      .then(() => this.#execute(phase, task, budgetMs))
      .finally(() => (this.#run = undefined));
    this.#run = { trace, ended };
    return ended;
  }

  async #execute(
    phase: RunPhase,
    task: (scope: RunScope) => Promise<void>,
    budgetMs = Infinity,
  ): Promise<void> {
    const { signal, abort } = linkedAbort();
    let isCommitting = false;
    let wasCommitting = false;
    // Each application of a periodic run has a time limit of its own.
    const limitMs =
      phase === 'startup' ? Math.min(this.limits.startupTimeoutMs, budgetMs) : undefined;
    const timer =
      limitMs === undefined
        ? undefined
        : setTimeout(() => {
            this.log('run-timeout', { reason: 'timeout' });
            wasCommitting = isCommitting;
            abort(new AutoUpdateDecisionError('timeout'));
          }, limitMs).unref();
    const scope: RunScope = {
      signal,
      epoch: this.#epoch,
      commit: async (step) => {
        signal.throwIfAborted();
        isCommitting = true;
        try {
          return await step();
        } finally {
          isCommitting = false;
        }
      },
    };
    const running = task(scope);
    try {
      await untilAborted(running, signal);
    } catch (error) {
      if (wasCommitting) await Promise.allSettled([running]);
      this.log('run-failed', classifyAutoUpdateFailure(signal.aborted ? signal.reason : error));
    } finally {
      clearTimeout(timer);
    }
  }

  log(stage: string, fields: object): void {
    const { startedAt = this.#now(), ...trace } = this.#run?.trace ?? {};
    const durationMs = Math.max(0, this.#now() - startedAt);
    const data = { ...trace, durationMs, stage, ...fields };
    this.#deps.logger.info('NKAPP auto-update decision', data);
  }
}

export function isSelected(
  { allowedAppIds }: Pick<AutoUpdateSnapshot, 'allowedAppIds'>,
  { appId }: Pick<UpdateBaseline, 'appId'>,
): boolean {
  return allowedAppIds.includes('*') || allowedAppIds.includes(appId);
}

export function isSameVersion(a: UpdateBaseline, b: UpdateBaseline): boolean {
  return (
    a.appId === b.appId &&
    a.installationId === b.installationId &&
    a.operationId === b.operationId &&
    a.archiveSha256 === b.archiveSha256
  );
}

const reasonsByCode: Readonly<Record<string, string>> = {
  DEADLINE_EXCEEDED: 'timeout',
  ENOSPC: 'disk-full',
  APP_PACKAGE_CONFLICT: 'installation-changed',
  APP_RUNTIME_INCOMPATIBLE: 'app-incompatible',
};

/** Returns why an update failed, without anything that the source has written. */
export function classifyAutoUpdateFailure(error: unknown): { reason: string; status?: number } {
  if (error instanceof AutoUpdateDecisionError) return { reason: error.reason };
  const status = isRecord(error) ? error.status : undefined;
  if (typeof status === 'number' && Number.isInteger(status) && status >= 100 && status <= 599) {
    return { reason: 'source-http-error', status };
  }
  const code = errorCode(error) ?? '';
  const known = Object.hasOwn(reasonsByCode, code) ? reasonsByCode[code] : undefined;
  if (known) return { reason: known };
  return { reason: errorName(error) === 'AbortError' ? 'cancelled' : 'operation-failed' };
}
