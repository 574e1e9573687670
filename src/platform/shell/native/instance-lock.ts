import { randomBytes } from 'node:crypto';
import { closeSync, mkdirSync, rmSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { newSecret } from '../host/admission.ts';
import { createNote, readNote, replaceNote } from './lock-notes.ts';
import { nativeSystem } from './systems.ts';

/** The arguments that a later launch forwards to the first instance. */
export interface Launch {
  argv: string[];
  cwd: string;
}

/** The time that the first instance has to reply. It is generous because that instance may be busy. */
const answerTimeoutMs = 5000;

/** The systems' limit for the path of a socket. */
const longestSocketPath = 102;

/**
 * Allows one instance per directory. Three notes identify the owner: "SingletonLock" says "<host>-<pid>",
 * "SingletonSocket" names the socket for later launches, and "SingletonCookie" is the secret that authenticates them. A
 * fourth, "SingletonDirectory", names the owner's temporary directory. Whoever creates the first of them holds the lock;
 * on Windows, whoever holds the file "SingletonFile".
 */
export class InstanceLock {
  readonly #directory: string;
  readonly #log: CategoryLogger;
  #owned: { server: Server; temporaryDirectory: string; heldFile?: number } | undefined;

  /**
   * Returns the message for the user who launched the application again, or undefined while this instance is not
   * ready.
   */
  answerLaunch: (launch: Launch) => string | undefined = () => undefined;

  constructor(deps: { directory: string; log: CategoryLogger }) {
    this.#directory = deps.directory;
    this.#log = deps.log;
  }

  /**
   * Returns the owner's private temporary directory, which the next owner removes after a crash. Non-owners get
   * the system's.
   */
  get temporaryDirectory(): string {
    return this.#owned?.temporaryDirectory ?? tmpdir();
  }

  /** Takes the lock. Returns false if another instance holds it. */
  request(): boolean {
    if (this.#owned) return true;
    mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
    const { holdFile } = nativeSystem();
    const heldFile = holdFile?.(this.#path('SingletonFile'));
    if (holdFile && heldFile === undefined) return false;
    // What an owner has left that was killed does not count any more.
    if (holdFile) this.#cleanUp(this.#readNote('SingletonDirectory'));
    try {
      createNote(this.#path('SingletonLock'), `${hostname()}-${process.pid}`);
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
      return false;
    }
    const cookie = newSecret();
    const server = createServer({ allowHalfOpen: true }, (socket) => {
      this.#receive(socket, cookie).catch((error: unknown) => {
        this.#log.warn('Failed to read the message of a later launch', {
          error: errorMessage(error),
        });
      });
    });
    const temporaryDirectory = this.#createTemporaryDirectory();
    const socketPath = nativeSystem().socketIn(temporaryDirectory);
    server.listen(socketPath).unref();
    this.#owned = { server, temporaryDirectory, heldFile };
    replaceNote(this.#path('SingletonCookie'), cookie);
    replaceNote(this.#path('SingletonSocket'), socketPath);
    process.once('exit', () => this.release());
    return true;
  }

  /** Forwards this launch to the owner. Returns undefined when the owner is starting, quitting or hung. */
  async report(launch: Launch): Promise<string | undefined> {
    try {
      const cookie = readNote(this.#path('SingletonCookie'));
      const socket = connect(readNote(this.#path('SingletonSocket')));
      socket.setTimeout(answerTimeoutMs, () => socket.destroy());
      const message = `${JSON.stringify({ cookie, launch })}\n`;
      // A pipe of Windows cannot be closed in one direction. Elsewhere, earlier versions wait for that.
      if (process.platform === 'win32') socket.write(message);
      else socket.end(message);
      return (await text(socket)) || undefined;
    } catch {
      return undefined;
    }
  }

  /**
   * Releases the lock. Files that cannot be removed are left to the next owner, so that they never block
   * quitting.
   */
  release(): void {
    if (!this.#owned) return;
    const { server, temporaryDirectory, heldFile } = this.#owned;
    this.#owned = undefined;
    server.close();
    this.#cleanUp(temporaryDirectory);
    if (heldFile !== undefined) closeSync(heldFile);
  }

  #cleanUp(temporaryDirectory: string | undefined): void {
    const notes = ['SingletonSocket', 'SingletonCookie', 'SingletonDirectory', 'SingletonLock'];
    // The browser's last process may still be writing to the directory.
    for (const left of [temporaryDirectory ?? [], notes.map((name) => this.#path(name))].flat()) {
      try {
        rmSync(left, { recursive: true, force: true, maxRetries: 5 });
      } catch (error) {
        this.#log.warn('Failed to remove a file of this instance', {
          left,
          error: errorMessage(error),
        });
      }
    }
  }

  #readNote(name: string): string | undefined {
    try {
      return readNote(this.#path(name));
    } catch {
      return undefined;
    }
  }

  /** Records the directory's name before creating it, so that the next owner finds it after a crash at any point. */
  #createTemporaryDirectory(): string {
    for (;;) {
      const name = `instance-${randomBytes(3).toString('hex')}`;
      const usual = path.join(tmpdir(), name);
      const isTooLong = nativeSystem().socketIn(usual).length > longestSocketPath;
      const directory = isTooLong ? path.join('/tmp', name) : usual;
      replaceNote(this.#path('SingletonDirectory'), directory);
      try {
        mkdirSync(directory, { mode: 0o700 });
        return directory;
      } catch (error) {
        if (errorCode(error) !== 'EEXIST') throw error;
      }
    }
  }

  #path(name: string): string {
    return path.join(this.#directory, name);
  }

  async #receive(socket: Socket, cookie: string): Promise<void> {
    // The other process may time out and disconnect.
    socket.on('error', () => {});
    const message = parseJson(await readLine(socket));
    if (!isRecord(message) || message.cookie !== cookie) {
      socket.destroy();
      throw new Error('The cookie does not match');
    }
    socket.end(this.answerLaunch(message.launch as Launch) ?? '');
  }
}

/** Returns the first line, without waiting for the end of the stream. */
async function readLine(socket: Socket): Promise<string> {
  for await (const line of createInterface(socket)) return line;
  return '';
}
