import { appendFile, mkdir, rename, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';

export interface LogFileOptions {
  maxSize: number;
  maxRotated: number;
  onError: (error: unknown) => void;
}

/**
 * Appends to a text file and rotates it when it is full. Text that arrives during a write is batched into the
 * next one, so a burst of entries costs few system calls.
 */
export class LogFile {
  readonly #file: string;
  readonly #options: LogFileOptions;
  #waiting: string[] = [];
  #next: Promise<void> | undefined;
  #last: Promise<void> = Promise.resolve();
  /** The file size is read once and then tracked here. It is undefined before the first write. */
  #size: number | undefined;

  constructor(file: string, options: LogFileOptions) {
    this.#file = file;
    this.#options = options;
  }

  /** Resolves once the write has succeeded or failed. Never rejects. */
  append(text: string): Promise<void> {
    this.#waiting.push(text);
    this.#next ??= this.#last = this.#last.then(() => {
      const texts = this.#waiting;
      this.#waiting = [];
      this.#next = undefined;
      return this.#write(texts);
    });
    return this.#next;
  }

  idle(): Promise<void> {
    return this.#last;
  }

  async #write(texts: string[]): Promise<void> {
    try {
      this.#size ??= await sizeOnDisk(this.#file);
      let batch = '';
      for (const text of texts) {
        const size = Buffer.byteLength(text);
        if (this.#size > 0 && this.#size + size > this.#options.maxSize) {
          await this.#appendToDisk(batch);
          batch = '';
          await this.#rotate();
        }
        batch += text;
        this.#size += size;
      }
      await this.#appendToDisk(batch);
    } catch (error) {
      this.#size = undefined;
      this.#options.onError(error);
    }
  }

  async #appendToDisk(text: string): Promise<void> {
    if (text === '') return;
    try {
      await appendFile(this.#file, text, { mode: 0o600 });
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
      await mkdir(path.dirname(this.#file), { recursive: true, mode: 0o700 });
      await appendFile(this.#file, text, { mode: 0o600 });
    }
  }

  async #rotate(): Promise<void> {
    // The size is reset even if rotation fails; retrying for each entry would delete the older copies.
    this.#size = 0;
    try {
      await rm(this.#copy(this.#options.maxRotated), { force: true });
      for (let number = this.#options.maxRotated - 1; number >= 0; number -= 1) {
        await renameIfPresent(this.#copy(number), this.#copy(number + 1));
      }
    } catch {
      // A failed rotation must not lose the entries that wait to be written.
    }
  }

  #copy(number: number): string {
    return number === 0 ? this.#file : this.#file.replace(/(\.log)?$/, `.${number}$1`);
  }
}

async function sizeOnDisk(file: string): Promise<number> {
  try {
    return (await stat(file)).size;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return 0;
    throw error;
  }
}

async function renameIfPresent(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}
