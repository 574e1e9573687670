import { mkdirSync, mkdtempSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { newSecret } from '../host/admission.ts';

/** What a later launch tells the first instance. */
export interface Launch {
  argv: string[];
  cwd: string;
}

/** How long the first instance may take to answer; longer when it is busy than anybody would like. */
const answerPatience = 5000;

/** Where the name of the temporary directory is longer, that of the socket in it would be cut off. */
const longestParent = 70;

/**
 * One instance for a directory. Three links in it name the owner: "SingletonLock" points to "<host>-<pid>",
 * "SingletonSocket" to where later launches report, "SingletonCookie" to what proves that they may.
 */
export class InstanceLock {
  readonly #directory: string;
  readonly #log: CategoryLogger;
  #owned: { server: Server; temporaryDirectory: string } | undefined;

  /** Answers what the person reads who started the application again; nothing while this one cannot serve. */
  answerLaunch: (launch: Launch) => string | undefined = () => undefined;

  constructor(parts: { directory: string; log: CategoryLogger }) {
    this.#directory = parts.directory;
    this.#log = parts.log;
  }

  /** The owner's own, which the next one removes if this one dies; the system's for everybody else. */
  get temporaryDirectory(): string {
    return this.#owned?.temporaryDirectory ?? tmpdir();
  }

  /** False when another instance holds the lock. */
  request(): boolean {
    if (this.#owned) return true;
    mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
    try {
      symlinkSync(`${hostname()}-${process.pid}`, this.#path('SingletonLock'));
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
      return false;
    }
    const parent = tmpdir().length > longestParent ? '/tmp' : tmpdir();
    const temporaryDirectory = mkdtempSync(path.join(parent, 'instance-'));
    const socketPath = path.join(temporaryDirectory, 'SingletonSocket');
    const cookie = newSecret();
    const server = createServer({ allowHalfOpen: true }, (socket) => {
      this.#receive(socket, cookie).catch((error: unknown) => {
        this.#log.warn('A later launch was not understood', { error: errorMessage(error) });
      });
    });
    server.listen(socketPath).unref();
    this.#owned = { server, temporaryDirectory };
    this.#link('SingletonCookie', cookie);
    this.#link('SingletonSocket', socketPath);
    process.once('exit', () => this.release());
    return true;
  }

  /** Tells the owner of this launch. Nothing comes back when it is only starting, just ending, or hangs. */
  async report(launch: Launch): Promise<string | undefined> {
    try {
      const cookie = readlinkSync(this.#path('SingletonCookie'));
      const socket = connect(readlinkSync(this.#path('SingletonSocket')));
      socket.setTimeout(answerPatience, () => socket.destroy());
      socket.end(JSON.stringify({ cookie, launch }));
      return (await text(socket)) || undefined;
    } catch {
      return undefined;
    }
  }

  /** What cannot be removed is left to the next owner: it must not keep this one from ending. */
  release(): void {
    if (!this.#owned) return;
    const { server, temporaryDirectory } = this.#owned;
    this.#owned = undefined;
    server.close();
    const links = ['SingletonSocket', 'SingletonCookie', 'SingletonLock'];
    // The last of the browser's processes may still be tidying up in the directory.
    for (const left of [...links.map((name) => this.#path(name)), temporaryDirectory]) {
      try {
        rmSync(left, { recursive: true, force: true, maxRetries: 5 });
      } catch (error) {
        this.#log.warn('Something is left of this instance', { left, error: errorMessage(error) });
      }
    }
  }

  #path(name: string): string {
    return path.join(this.#directory, name);
  }

  /** Replaces what a crashed instance has left. */
  #link(name: string, target: string): void {
    rmSync(this.#path(name), { force: true });
    symlinkSync(target, this.#path(name));
  }

  async #receive(socket: Socket, cookie: string): Promise<void> {
    // The other side may give up waiting; that is its own affair.
    socket.on('error', () => {});
    // Reading to the end must leave the socket open for the answer.
    const message = parseJson(await text(socket.iterator({ destroyOnReturn: false })));
    if (!isRecord(message) || message.cookie !== cookie) {
      socket.destroy();
      throw new Error('It does not know the cookie');
    }
    socket.end(this.answerLaunch(message.launch as Launch) ?? '');
  }
}
