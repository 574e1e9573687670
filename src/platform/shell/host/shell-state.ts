import { readFileSync } from 'node:fs';
import { replaceFileSync } from '#platform/system/replace-file.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { BrowserProxy } from '../api.ts';
import { newSecret } from './admission.ts';

interface Remembered {
  /** The port is part of the origin in an ordinary browser, so page storage depends on it. */
  port: number;
  schemeSecret: string;
  /** The last proxy, with which the next browser starts before the settings can be read. */
  proxy?: BrowserProxy;
  /** Where the user last saved a file. */
  saveFolder?: string;
}

/** Persists what keeps page addresses stable across restarts, the browser's proxy, and the last place of a saved file. */
export class ShellState {
  readonly #file: string;
  #remembered: Remembered | undefined;

  constructor(file: string) {
    this.#file = file;
  }

  read(): Remembered {
    if (this.#remembered) return this.#remembered;
    const stored = this.#load();
    if (stored) return (this.#remembered = stored);
    return this.#write({ port: 0, schemeSecret: newSecret() });
  }

  savePort(port: number): void {
    if (port !== this.read().port) this.#write({ ...this.read(), port });
  }

  saveProxy(proxy: BrowserProxy): void {
    const { proxy: known } = this.read();
    if (JSON.stringify(proxy) !== JSON.stringify(known)) this.#write({ ...this.read(), proxy });
  }

  rememberSaveFolder(saveFolder: string): void {
    if (saveFolder !== this.read().saveFolder) this.#write({ ...this.read(), saveFolder });
  }

  #load(): Remembered | undefined {
    try {
      const stored = parseJson(readFileSync(this.#file, 'utf8'));
      if (!isRecord(stored)) return undefined;
      const { port, schemeSecret, saveFolder } = stored;
      if (typeof port !== 'number' || typeof schemeSecret !== 'string') return undefined;
      return {
        port,
        schemeSecret,
        proxy: toProxy(stored.proxy),
        ...(typeof saveFolder === 'string' && { saveFolder }),
      };
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
  }

  #write(remembered: Remembered): Remembered {
    replaceFileSync(this.#file, JSON.stringify(remembered));
    this.#remembered = remembered;
    return remembered;
  }
}

function toProxy(stored: unknown): BrowserProxy | undefined {
  if (!isRecord(stored)) return undefined;
  const { mode, server, bypass } = stored;
  if (mode === 'system' || mode === 'direct') return { mode };
  if (mode !== 'fixed' || typeof server !== 'string') return undefined;
  return { mode, server, ...(typeof bypass === 'string' && { bypass }) };
}
