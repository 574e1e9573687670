import { createHash, randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lstat, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import type { EnvironmentPackage } from '#shared/agent-services.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const MAX_SEGMENT_BYTES = 200;
const HASH_CHUNK_BYTES = 1024 * 1024;
const QUERY_CACHE_TTL_MS = 10 * 60_000;
const URL_EXPIRY_SAFETY_MS = 60_000;
const maxCachedQueries = 100;

interface Deps {
  getDirectory: () => string;
  fetch: typeof globalThis.fetch;
  now: () => number;
  log: CategoryLogger;
}

class UnsafeArtifactPathError extends Error {
  override readonly name = 'UnsafeArtifactPathError';
}

/** Keeps the package service's answers in memory and the verified downloads on disk. */
export class PackageCache {
  readonly #deps: Deps;
  readonly #queries = new Map<
    string,
    { pkg: EnvironmentPackage; identity: string; cachedAt: number }
  >();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readQueryCache(
    key: string,
    identity: string,
  ): { pkg: EnvironmentPackage; ageMs: number } | undefined {
    const { now, log } = this.#deps;
    const entry = this.#queries.get(key);
    if (!entry) return undefined;
    this.#queries.delete(key);
    const { pkg, cachedAt } = entry;
    const ageMs = now() - cachedAt;
    const remainingMs = pkg.downloadUrlExpiresAt
      ? Date.parse(pkg.downloadUrlExpiresAt) - now()
      : Infinity;
    if (ageMs > QUERY_CACHE_TTL_MS) {
      log.debug('query cache expired');
    } else if (entry.identity !== identity) {
      this.#queries.clear();
      log.info('query cache invalidated due to identity switch');
    } else if (remainingMs < URL_EXPIRY_SAFETY_MS) {
      const remainingSeconds = Math.max(0, Math.floor(remainingMs / 1000));
      log.info('query cache invalidated due to URL near expiry', { remainingSeconds });
    } else {
      this.#queries.set(key, entry);
      return { pkg, ageMs };
    }
    return undefined;
  }

  writeQueryCache(key: string, identity: string, pkg: EnvironmentPackage): void {
    this.#queries.set(key, { pkg, identity, cachedAt: this.#deps.now() });
    const [oldest = ''] = this.#queries.keys();
    if (this.#queries.size > maxCachedQueries) this.#queries.delete(oldest);
  }

  /** Returns the path of the package's verified file, and downloads it if there is none. */
  async obtain(pkg: EnvironmentPackage, signal: AbortSignal): Promise<string> {
    const { dependency, version, platform, arch, fileName, sizeBytes, sha256 } = pkg;
    const segments = { dependency, version, platform: `${platform}-${arch}`, fileName };
    for (const [label, value] of Object.entries(segments)) assertSafeSegment(value, label);
    const file = path.join(this.#deps.getDirectory(), ...Object.values(segments));
    if (await this.#verifyCachedArtifact(file, sizeBytes, sha256)) return file;
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    const response = await this.#deps.fetch(pkg.downloadUrl, { signal });
    if (!response.ok) throw new Error(`The download failed with ${response.status}`);
    const temporary = `${file}.${randomUUID()}.tmp`;
    await downloadToFile(response, temporary, { maxBytes: sizeBytes, sha256 });
    await renameWithRetry(temporary, file);
    return file;
  }

  async #verifyCachedArtifact(file: string, size: number, sha256: string): Promise<boolean> {
    const { log } = this.#deps;
    const stats = await lstat(file).catch(() => undefined);
    if (!stats?.isFile()) return false;
    if (stats.size !== size) {
      log.warn('cached environment package size mismatch, will re-download');
      return false;
    }
    const digests = {
      expected: sha256.toLowerCase(),
      actual: (await hashFileSha256(file))?.sha256,
    };
    if (digests.actual === digests.expected) return true;
    log.warn('cached environment package checksum mismatch, will re-download', digests);
    return false;
  }
}

function assertSafeSegment(value: string, label: string): void {
  const fail = (rule: string): never => {
    throw new UnsafeArtifactPathError(`${label} ${rule}`);
  };
  if (value === '') fail('must be a non-empty string');
  if (/[/\\]/.test(value)) fail('must not contain path separators');
  // A final dot also rules out "." and "..".
  if (/[<>:"|?*\p{Cc}]|[. ]$/u.test(value))
    fail('contains characters not allowed on all platforms');
  if (Buffer.byteLength(value) > MAX_SEGMENT_BYTES) fail(`exceeds ${MAX_SEGMENT_BYTES} bytes`);
}

async function hashFileSha256(
  file: string,
): Promise<{ sizeBytes: number; sha256: string } | undefined> {
  const hash = createHash('sha256');
  const stream = createReadStream(file, { highWaterMark: HASH_CHUNK_BYTES });
  try {
    for await (const chunk of stream) hash.update(chunk as Buffer);
    return { sizeBytes: stream.bytesRead, sha256: hash.digest('hex') };
  } catch {
    return undefined;
  }
}
