import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, realpath, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { downloadFile } from '#main/lib/extensions/skill-market/install/download.ts';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { EMBEDDED_APP_EVENTS } from '#shared/tracking-events/embedded-apps.ts';

const limits = { maxEntries: 20_000, maxBytes: 512 * 1024 * 1024 };

export interface BundleSource {
  route: string;
  version?: string;
  url: string;
  sha256: string;
  sizeBytes: number;
}

interface Deps {
  /** Returns the directory that holds the bundles of the current identity. */
  root: () => string;
  fetch: typeof globalThis.fetch;
  track: (event: { event_type: string; [property: string]: unknown }) => void;
  log: CategoryLogger;
}

/** Keeps the unpacked bundles of embedded applications, each under the digest that its configuration names. */
export class AppBundles {
  readonly #deps: Deps;
  readonly #installing = new SingleFlight<string, string>();
  readonly #reportedDownloadKeys = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the directory of the bundle, and downloads it if it is not there. */
  ensure(source: BundleSource): Promise<string> {
    const directory = path.join(this.#deps.root(), source.sha256);
    if (existsSync(directory)) return Promise.resolve(directory);
    return this.#installing.run(directory, () => this.#install(source, directory));
  }

  /** Removes the bundles that no configuration names any more. */
  async prune(digests: ReadonlySet<string>): Promise<void> {
    const root = this.#deps.root();
    const names = await readdir(root).catch(() => []);
    const unused = names.filter((name) => /^[\da-f]{64}$/.test(name) && !digests.has(name));
    for (const name of unused) await rm(path.join(root, name), { recursive: true, force: true });
  }

  /** Sends one event for each bundle, however often its download is tried. */
  reportDownloadOnce(
    bundleType: string,
    { route, version }: Pick<BundleSource, 'route' | 'version'>,
    bundleIdentity: string,
    failureReason: string | null,
  ): void {
    const key = `${bundleType}:${bundleIdentity}`;
    if (this.#reportedDownloadKeys.has(key)) return;
    this.#reportedDownloadKeys.add(key);
    const { DOWNLOAD_SUCCESS, DOWNLOAD_FAILED } = EMBEDDED_APP_EVENTS;
    this.#deps.track({
      event_type: failureReason === null ? DOWNLOAD_SUCCESS : DOWNLOAD_FAILED,
      route,
      version,
      bundle_type: bundleType,
      ...(failureReason !== null && { reason: failureReason }),
    });
  }

  async #install(source: BundleSource, directory: string): Promise<string> {
    const { fetch, log } = this.#deps;
    const { url, sha256, sizeBytes } = source;
    const work = `${directory}.${randomUUID()}`;
    const archive = path.join(work, 'bundle.zip');
    const unpacked = path.join(work, 'bundle');
    try {
      await mkdir(unpacked, { recursive: true, mode: 0o700 });
      await downloadFile(url, archive, { fetch, log, maxBytes: sizeBytes, sha256 });
      if ((await stat(archive)).size !== sizeBytes) throw new CodedError('BUNDLE_INVALID');
      await unpackZip(archive, unpacked, limits);
      await renameWithRetry(unpacked, directory);
      this.reportDownloadOnce('web', source, sha256, null);
      return directory;
    } catch (error) {
      this.reportDownloadOnce('web', source, sha256, errorCode(error) ?? errorMessage(error));
      throw error;
    } finally {
      await rm(work, { recursive: true, force: true });
    }
  }
}

/** Answers a guest's request with a file of the bundle. */
export async function serveBundleFile(directory: string, request: Request): Promise<Response> {
  const file = await findBundleFile(directory, new URL(request.url).pathname);
  if (!file) return new Response('Not found', { status: 404 });
  const type = lookupMimeType(file) ?? 'application/octet-stream';
  const headers = {
    'content-type': type.startsWith('text/') ? `${type}; charset=utf-8` : type,
    'cache-control': 'no-cache',
    'x-content-type-options': 'nosniff',
  };
  return new Response(await readFile(file), { headers });
}

/** Returns the real path of what an address names in the bundle, or undefined if that is no file in it. */
export async function findBundleFile(
  directory: string,
  pathname: string,
): Promise<string | undefined> {
  try {
    const root = await realpath(directory);
    const name = decodeURIComponent(pathname).replace(/\/$/, '/index.html');
    const file = await realpath(path.join(root, name));
    return isPathInside(root, file) && (await stat(file)).isFile() ? file : undefined;
  } catch {
    return undefined;
  }
}
