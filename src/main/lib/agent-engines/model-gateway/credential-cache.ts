import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export const gatewayCredentialSchema = z.object({
  key: z.string().min(1),
  /** Is 0 for a key that does not expire. */
  expiresAtMs: z.number(),
});

export type GatewayCredential = z.output<typeof gatewayCredentialSchema>;
type Credentials = Record<string, GatewayCredential>;

const cacheSchema = z.object({
  schemaVersion: z.literal(1),
  identityFingerprint: z.string(),
  credentials: z.record(z.string(), gatewayCredentialSchema),
});

interface Deps {
  getFile: () => string;
  /** Returns undefined if the system has no secure storage. */
  getSecrets: () => Pick<Secrets, 'encrypt' | 'decrypt'> | undefined;
  log: CategoryLogger;
}

export function isValidAt({ expiresAtMs }: GatewayCredential, time: number): boolean {
  return expiresAtMs === 0 || expiresAtMs > time;
}

/** Keeps gateway keys, encrypted, for the next start. No method rejects, because keys can be issued again. */
export class MaasCredentialCache {
  readonly #deps: Deps;
  /** Changes run in order, so that a slow write cannot bring back a cleared file. */
  #lastChange = Promise.resolve();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns no keys if the file is missing, damaged or another identity's. */
  async read(identityFingerprint: string): Promise<Credentials> {
    try {
      const text = this.#deps.getSecrets()?.decrypt(await readFile(this.#deps.getFile()));
      const cache = cacheSchema.parse(JSON.parse(text ?? ''));
      return cache.identityFingerprint === identityFingerprint ? cache.credentials : {};
    } catch {
      return {};
    }
  }

  writeCachedMaasCredentials(given: Credentials, identityFingerprint: string): Promise<void> {
    const { getSecrets, log } = this.#deps;
    return this.#change(async (file) => {
      const secrets = getSecrets();
      if (!secrets) {
        log.warn('safeStorage unavailable, MaaS key will not be cached (will re-mint each launch)');
        return;
      }
      const entries = Object.entries(given);
      const credentials = Object.fromEntries(
        entries.filter(([, key]) => isValidAt(key, Date.now())),
      );
      const text = JSON.stringify({ schemaVersion: 1, identityFingerprint, credentials });
      await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
      await writeFileAtomic(file, secrets.encrypt(text));
      log.info('MaaS session credentials cached', { sessionCount: entries.length });
    });
  }

  clear(): Promise<void> {
    return this.#change((file) => rm(file, { force: true }));
  }

  #change(work: (file: string) => Promise<void>): Promise<void> {
    const { getFile, log } = this.#deps;
    this.#lastChange = this.#lastChange
      .then(() => work(getFile()))
      .catch((error: unknown) => {
        log.warn('Failed to cache MaaS key (non-fatal)', { errorName: errorName(error) });
      });
    return this.#lastChange;
  }
}
