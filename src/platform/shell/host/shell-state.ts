import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { newSecret } from './admission.ts';

interface Remembered {
  /** The port is part of the origin in an ordinary browser, so page storage depends on it. */
  port: number;
  schemeSecret: string;
}

/** Persists the port and secret that keep page addresses stable across restarts. */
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

  #load(): Remembered | undefined {
    try {
      const stored = parseJson(readFileSync(this.#file, 'utf8'));
      if (!isRecord(stored)) return undefined;
      const { port, schemeSecret } = stored;
      if (typeof port !== 'number' || typeof schemeSecret !== 'string') return undefined;
      return { port, schemeSecret };
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
  }

  #write(remembered: Remembered): Remembered {
    mkdirSync(path.dirname(this.#file), { recursive: true, mode: 0o700 });
    const temporary = `${this.#file}.new`;
    writeFileSync(temporary, JSON.stringify(remembered), { mode: 0o600 });
    renameSync(temporary, this.#file);
    this.#remembered = remembered;
    return remembered;
  }
}
