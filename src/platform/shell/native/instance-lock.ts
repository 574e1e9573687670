import { randomBytes } from 'node:crypto';
import { mkdirSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { newSecret } from '../host/admission.ts';

/** The arguments that a later launch forwards to the first instance. */
export interface Launch {
  argv: string[];
  cwd: string;
}

/** The time that the first instance has to reply. It is generous because that instance may be busy. */
const answerTimeoutMs = 5000;

/** A longer directory path would exceed the length limit of the socket path inside it. */
const longestParent = 70;

/**
 * Allows one instance per directory. Three symbolic links identify the owner: "SingletonLock" points to
 * "<host>-<pid>", "SingletonSocket" to the socket for later launches, and "SingletonCookie" to the secret that
 * authenticates them. A fourth, "SingletonDirectory", points to the owner's temporary directory.
 */
export class InstanceLock {
  readonly #directory: string;
  readonly #log: CategoryLogger;
  #owned: { server: Server; temporaryDirectory: string } | undefined;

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
    try {
      symlinkSync(`${hostname()}-${process.pid}`, this.#path('SingletonLock'));
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
      return false;
    }
    const temporaryDirectory = this.#createTemporaryDirectory();
    const socketPath = path.join(temporaryDirectory, 'SingletonSocket');
    const cookie = newSecret();
    const server = createServer({ allowHalfOpen: true }, (socket) => {
      this.#receive(socket, cookie).catch((error: unknown) => {
        this.#log.warn('Failed to read the message of a later launch', {
          error: errorMessage(error),
        });
      });
    });
    server.listen(socketPath).unref();
    this.#owned = { server, temporaryDirectory };
    this.#link('SingletonCookie', cookie);
    this.#link('SingletonSocket', socketPath);
    process.once('exit', () => this.release());
    return true;
  }

  /** Forwards this launch to the owner. Returns undefined when the owner is starting, quitting or hung. */
  async report(launch: Launch): Promise<string | undefined> {
    try {
      const cookie = readlinkSync(this.#path('SingletonCookie'));
      const socket = connect(readlinkSync(this.#path('SingletonSocket')));
      socket.setTimeout(answerTimeoutMs, () => socket.destroy());
      socket.end(JSON.stringify({ cookie, launch }));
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
    const { server, temporaryDirectory } = this.#owned;
    this.#owned = undefined;
    server.close();
    const links = ['SingletonSocket', 'SingletonCookie', 'SingletonDirectory', 'SingletonLock'];
    // The browser's last process may still be writing to the directory.
    for (const left of [temporaryDirectory, ...links.map((name) => this.#path(name))]) {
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

  /** Records the directory's name before creating it, so that the next owner finds it after a crash at any point. */
  #createTemporaryDirectory(): string {
    const parent = tmpdir().length > longestParent ? '/tmp' : tmpdir();
    for (;;) {
      const directory = path.join(parent, `instance-${randomBytes(3).toString('hex')}`);
      this.#link('SingletonDirectory', directory);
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

  /** Creates a link, replacing one left by a crashed instance. */
  #link(name: string, target: string): void {
    rmSync(this.#path(name), { force: true });
    symlinkSync(target, this.#path(name));
  }

  async #receive(socket: Socket, cookie: string): Promise<void> {
    // The other process may time out and disconnect.
    socket.on('error', () => {});
    // Reading to the end must leave the socket open for the reply.
    const message = parseJson(await text(socket.iterator({ destroyOnReturn: false })));
    if (!isRecord(message) || message.cookie !== cookie) {
      socket.destroy();
      throw new Error('The cookie does not match');
    }
    socket.end(this.answerLaunch(message.launch as Launch) ?? '');
  }
}
