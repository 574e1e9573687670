import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { newSecret } from './admission.ts';

interface Remembered {
  /** Part of every address that a browser of the person's own knows, and so of what pages have stored. */
  port: number;
  schemeSecret: string;
}

/** What keeps the addresses of pages the same from one start to the next. */
export class ShellMemory {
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
