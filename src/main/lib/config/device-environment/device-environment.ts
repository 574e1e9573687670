import { type FSWatcher, readFileSync, statSync, watch } from 'node:fs';
import path from 'node:path';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode } from '#shared/errors.ts';
import { parseEnvContent } from './parse-environment.ts';

const pollInterval = 1000;

/**
 * The `.env` file of this device, with which somebody leads one installation to other services. It is read
 * again after each change, so the next request already follows it.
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

  /** The variables; none when there is no file. A file that cannot be read throws. */
  read(): Readonly<Record<string, string>> {
    // Watched before it is read, or a change in between would never be noticed.
    if (!this.#isWatching) this.#watchDirectory();
    this.#values ??= parseEnvContent(this.#readFile());
    return this.#values;
  }

  /** For those who must follow a change at once and not with their next read. */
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
      throw error;
    }
  }

  /** The directory, because editors replace the file and a watch would stay with the old one. */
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
      // No such directory yet, or no more watches to be had.
      this.#poll(undefined);
    }
  }

  #poll(lost: FSWatcher | undefined): void {
    if (this.#isDisposed || lost !== this.#watcher) return;
    this.#watcher = undefined;
    lost?.close();
    let version = this.#readVersion();
    const look = (): void => {
      const current = this.#readVersion();
      if (current === version) return;
      version = current;
      this.invalidate();
    };
    this.#timer = setInterval(look, pollInterval).unref();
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
