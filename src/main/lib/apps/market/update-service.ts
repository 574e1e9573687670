import { compareRuntimeVersions, isAppVersion } from '#shared/apps/versions.ts';
import { errorMessage } from '#shared/errors.ts';
import { isPlainRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type { AppRelease, AppReleaseSource } from './market-ports.ts';
import { AppsError } from './public-error.ts';

const checkIntervalMs = 30 * 60_000;
const batchSize = 24;

interface Deps {
  /** Returns the applications that the marketplace may update. */
  readInstalled: () => readonly ManagementItem[];
  readSource: () => Pick<AppReleaseSource, 'query'>;
  assertRuntimeCompatibility: (rawManifest: unknown) => void;
  now: () => number;
  onFound: () => void;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Throws unless the release is one of the application, and may be shown to users. */
export function assertOfferable(
  appId: string,
  { version, nkappRawMeta }: Pick<AppRelease, 'version' | 'nkappRawMeta'>,
): void {
  const { id, version: declaredVersion, presentation } = nkappRawMeta;
  if (isPlainRecord(presentation) && presentation.hidden === true) {
    throw new AppsError('app-not-found');
  }
  if (id !== appId || declaredVersion !== version) throw new AppsError('invalid-response');
}

/** Returns whether a release may replace the installed version. The marketplace cannot take a user back to an older one. */
export function isUpgrade(installed: string, release: string): boolean {
  if (!isAppVersion(installed) || !isAppVersion(release)) return false;
  return compareRuntimeVersions(release, installed) > 0;
}

/** Remembers which installed applications have a newer release. */
export class NkappUpdateService {
  readonly #deps: Deps;
  /** By the installed version's operation. */
  #found = new Map<string, AppRelease>();
  #checkedAt: number | undefined;
  /** Replaced by `clear`, so that a late answer for the earlier state is dropped. */
  #generation = {};

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getCached({ operationId }: Pick<ManagementItem, 'operationId'>): AppRelease | undefined {
    return this.#found.get(operationId);
  }

  clear(): void {
    this.#found = new Map();
    this.#checkedAt = undefined;
    this.#generation = {};
  }

  /** Asks the marketplace, unless it was asked a short while ago. Without an answer, what is known stays. */
  async checkIfDue(): Promise<void> {
    const { readInstalled, readSource, now, onFound, log } = this.#deps;
    const installed = readInstalled();
    const isRecent = this.#checkedAt !== undefined && now() - this.#checkedAt < checkIntervalMs;
    if (isRecent || installed.length === 0) return;
    this.#checkedAt = now();
    const generation = this.#generation;
    const found = new Map<string, AppRelease>();
    try {
      for (let at = 0; at < installed.length; at += batchSize) {
        const batch = installed.slice(at, at + batchSize);
        const results = await readSource().query(
          batch.map(({ appId, version, archiveSha256 }) => ({
            appId,
            installed: { version, archiveSha256 },
          })),
        );
        for (const [index, { status, release }] of results.entries()) {
          const app = batch[index];
          const isOffered = status === 'available' && app && release;
          if (isOffered && this.#isAcceptable(app, release)) found.set(app.operationId, release);
        }
      }
    } catch (error) {
      log.warn('Failed to look for updates of applications', { error: errorMessage(error) });
      return;
    }
    if (generation !== this.#generation) return;
    const isChanged =
      found.size !== this.#found.size ||
      [...found].some(([id, { version }]) => this.#found.get(id)?.version !== version);
    this.#found = found;
    if (isChanged) onFound();
  }

  #isAcceptable({ appId, version }: ManagementItem, release: AppRelease): boolean {
    if (!isUpgrade(version, release.version)) return false;
    try {
      assertOfferable(appId, release);
      this.#deps.assertRuntimeCompatibility(release.nkappRawMeta);
      return true;
    } catch {
      return false;
    }
  }
}
