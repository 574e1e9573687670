import { mkdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  getUserDataPath: () => string;
  getAppName: () => string;
  platform?: NodeJS.Platform;
  log: CategoryLogger;
}

/** A longer path does not fit into the address of a Unix socket on every system. */
const maxSocketPathBytes = 100;

/** Tells the browsers' native hosts where the relay listens. */
export class RelayFiles {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getRelayPortFilePath(): string {
    return path.join(this.#deps.getUserDataPath(), 'browser-relay-port.json');
  }

  /** Returns a named pipe on Windows, and a socket file elsewhere. */
  getNativePipePath(): string {
    const { getUserDataPath, platform = process.platform } = this.#deps;
    const name = `nuvikwork-browser-${sha256Hex(getUserDataPath()).slice(0, 16)}`;
    if (platform === 'win32') return String.raw`\\.\pipe\${name}`;
    const preferred = path.join(getUserDataPath(), 'browser-relay', 'ipc', 'relay.sock');
    const fits = Buffer.byteLength(preferred) <= maxSocketPathBytes;
    return fits ? preferred : path.join(tmpdir(), name, 'relay.sock');
  }

  async writeRelayPortFile(port: number, nativePipePath?: string): Promise<void> {
    const { getUserDataPath, getAppName, log } = this.#deps;
    const file = this.getRelayPortFilePath();
    const content = {
      port,
      appName: getAppName(),
      pid: process.pid,
      timestamp: Date.now(),
      ...(nativePipePath !== undefined && { nativePipePath }),
    };
    try {
      await mkdir(getUserDataPath(), { recursive: true });
      await writeFileAtomic(file, JSON.stringify(content));
      log.debug('Relay port file written', { port });
    } catch (error) {
      log.warn('Failed to write relay port file', { error: errorMessage(error) });
    }
  }

  async removeRelayPortFile(): Promise<void> {
    await rm(this.getRelayPortFilePath(), { force: true }).catch((error: unknown) =>
      this.#deps.log.warn('Failed to remove relay port file', { error: errorMessage(error) }),
    );
  }
}
