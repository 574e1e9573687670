import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { realpathSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { promisify } from 'node:util';
import { CodedError } from '#shared/errors.ts';
import { isHarmony } from '../entry-names.ts';

/**
 * Gives one process exclusive use of a directory by listening on a loopback port derived from its path.
 * It replaces the single-instance lock on HarmonyOS.
 */
export class SourceInstanceLease {
  readonly runId = randomUUID();
  #server: Server | undefined;
  #root: string | undefined;

  /** Rejects with `SELECTIVE_EXCLUSIVE_LOCK_REQUIRED` if another process holds the lease. */
  async acquire(source: string): Promise<void> {
    if (this.#server) throw new CodedError('SELECTIVE_LOCK_ALREADY_ACQUIRED');
    const root = realpathSync.native(source);
    const port = 20_000 + (createHash('sha256').update(root).digest().readUInt32BE(0) % 40_000);
    const server = createServer((socket) => socket.destroy()).unref();
    this.#server = server;
    try {
      await once(server.listen({ host: '127.0.0.1', port, exclusive: true }), 'listening');
    } catch (cause) {
      this.#server = undefined;
      throw new CodedError('SELECTIVE_EXCLUSIVE_LOCK_REQUIRED', { cause });
    }
    this.#root = root;
    server.on('error', () => (this.#root = undefined));
  }

  assert(source: string): void {
    this.assertHeld();
    if (realpathSync.native(source) !== this.#root) {
      throw new CodedError('SELECTIVE_EXCLUSIVE_LOCK_REQUIRED');
    }
  }

  assertHeld(): void {
    if (!this.#server?.listening || !this.#root) {
      throw new CodedError('SELECTIVE_EXCLUSIVE_LOCK_REQUIRED');
    }
  }

  async close(): Promise<void> {
    this.#root = undefined;
    if (!this.#server) return;
    await promisify(this.#server.close.bind(this.#server))();
    this.#server = undefined;
  }
}

export const sourceInstanceLease = new SourceInstanceLease();

/** Throws `SELECTIVE_RECOVERY_PLATFORM_UNSUPPORTED` on HarmonyOS unless the lease is held. */
export function assertSelectivePlatformSupported(
  platform: string = process.platform,
  lease = sourceInstanceLease,
): void {
  try {
    if (isHarmony(platform)) lease.assertHeld();
  } catch (cause) {
    throw new CodedError('SELECTIVE_RECOVERY_PLATFORM_UNSUPPORTED', { cause });
  }
}
