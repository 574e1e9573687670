import { type FSWatcher, readFileSync, statSync, watch } from 'node:fs';
import path from 'node:path';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorCode, errorMessage } from '#shared/errors.ts';
import { parseEnvContent } from './parse-environment.ts';

const pollIntervalMs = 1000;

/**
 * Caches and watches the device's `.env` file, which redirects one installation to other services. A change
 * applies from the next request on.
 */
export class DeviceEnvironment {
  readonly #file: string;
  readonly #changed = new Emitter();
  #values: Readonly<Record<string, string>> | undefined;
  #watcher: FSWatcher | undefined;
  #timer: NodeJS.Timeout | undefined;
  #isWatching = false;
  #isDisposed = false;

  constructor(file: string) {
    this.#file = file;
  }

  /**
   * Returns the variables, or none if the file is missing. Throws `DEVICE_ENVIRONMENT_UNREADABLE` on any other
   * read error.
   */
  read(): Readonly<Record<string, string>> {
    // The watch starts before the read, so that a change in between is not missed.
    if (!this.#isWatching) this.#watchDirectory();
    this.#values ??= parseEnvContent(this.#readFile());
    return this.#values;
  }

  /** Calls the listener whenever the file may have changed. */
  onChange(listener: () => void): Dispose {
    if (!this.#isWatching) this.#watchDirectory();
    return this.#changed.on(listener);
  }

  readonly invalidate = (): void => {
    if (this.#isDisposed) return;
    this.#values = undefined;
    this.#changed.emit();
  };

  dispose(): void {
    this.#isDisposed = true;
    this.#watcher?.close();
    clearInterval(this.#timer);
  }

  #readFile(): string {
    try {
      return readFileSync(this.#file, 'utf8');
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return '';
      // Ignoring the file could send a test installation's traffic to production.
      throw new CodedError('DEVICE_ENVIRONMENT_UNREADABLE', {
        message: `Failed to read ${this.#file}: ${errorMessage(error)}`,
        details: { kind: 'start', path: this.#file },
      });
    }
  }

  /** Watches the directory, because editors replace the file and a file watch would follow the old one. */
  #watchDirectory(): void {
    this.#isWatching = true;
    const directory = path.dirname(this.#file);
    try {
      const watcher = watch(directory, { persistent: false }, (event, name) => {
        if (!name || isSameName(name, this.#file)) this.invalidate();
        const hasMoved = event === 'rename' && (!name || isSameName(name, directory));
        if (hasMoved) this.#poll(watcher);
      });
      watcher.on('error', () => this.#poll(watcher));
      watcher.on('close', () => this.#poll(watcher));
      this.#watcher = watcher;
    } catch {
      // The directory does not exist yet, or the system has run out of watches.
      this.#poll(undefined);
    }
  }

  #poll(lost: FSWatcher | undefined): void {
    if (this.#isDisposed || lost !== this.#watcher) return;
    this.#watcher = undefined;
    lost?.close();
    let version = this.#readVersion();
    const check = (): void => {
      const current = this.#readVersion();
      if (current === version) return;
      version = current;
      this.invalidate();
    };
    this.#timer = setInterval(check, pollIntervalMs).unref();
    if (lost) this.invalidate();
  }

  #readVersion(): string {
    try {
      const { ino, mtimeMs, size } = statSync(this.#file);
      return `${ino} ${mtimeMs} ${size}`;
    } catch {
      return 'none';
    }
  }
}

let deviceEnvironment: DeviceEnvironment | undefined;

export function getDeviceEnvironment(): DeviceEnvironment {
  deviceEnvironment ??= new DeviceEnvironment(getDeviceDataPath('.env'));
  return deviceEnvironment;
}

export function loadDovriDotEnv(): Readonly<Record<string, string>> {
  return getDeviceEnvironment().read();
}

function isSameName(name: string, file: string): boolean {
  return name.toLowerCase() === path.basename(file).toLowerCase();
}
