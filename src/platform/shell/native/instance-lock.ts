import { mkdirSync, mkdtempSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { newSecret } from '../host/admission.ts';

/** What a later launch tells the first instance. */
export interface Launch {
  argv: string[];
  cwd: string;
}

/**
 * One instance for a directory. Three links in it name the owner: "SingletonLock" points to "<host>-<pid>",
 * "SingletonSocket" to where later launches report, "SingletonCookie" to what proves that they may.
 */
export class InstanceLock {
  readonly #directory: string;
  readonly #log: CategoryLogger;
  readonly #launched = new Emitter<Launch>();
  #owned: { server: Server; temporaryDirectory: string } | undefined;
  #report: Promise<void> | undefined;

  readonly onLaunched = this.#launched.on;

  constructor(parts: { directory: string; log: CategoryLogger }) {
    this.#directory = parts.directory;
    this.#log = parts.log;
  }

  /** The owner's own, which the next one removes if this one dies; the system's for everybody else. */
  get temporaryDirectory(): string {
    return this.#owned?.temporaryDirectory ?? tmpdir();
  }

  /** False when another instance holds the lock; it is then being told of this launch. */
  request(launch: Launch): boolean {
    if (this.#owned) return true;
    mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
    try {
      symlinkSync(`${hostname()}-${process.pid}`, this.#path('SingletonLock'));
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
      this.#report ??= this.#tellOwner(launch);
      return false;
    }
    const temporaryDirectory = mkdtempSync(path.join(tmpdir(), 'instance-'));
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

  /** Settles when the other instance knows of this launch, or cannot be reached. */
  async reported(): Promise<void> {
    await this.#report;
  }

  release(): void {
    if (!this.#owned) return;
    this.#owned.server.close();
    rmSync(this.#owned.temporaryDirectory, { recursive: true, force: true });
    this.#owned = undefined;
    for (const name of ['SingletonSocket', 'SingletonCookie', 'SingletonLock']) {
      rmSync(this.#path(name), { force: true });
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
    // Reading to the end must leave the socket open for the answer.
    const message = parseJson(await text(socket.iterator({ destroyOnReturn: false })));
    if (!isRecord(message) || message.cookie !== cookie)
      throw new Error('It does not know the cookie');
    socket.end('ok');
    this.#launched.emit(message.launch as Launch);
  }

  async #tellOwner(launch: Launch): Promise<void> {
    for (let attempt = 1; attempt <= 20; attempt++) {
      // A stale lock was cleared away meanwhile, and this is the first instance after all.
      if (this.#owned) return;
      try {
        const cookie = readlinkSync(this.#path('SingletonCookie'));
        const socket = connect(readlinkSync(this.#path('SingletonSocket')));
        socket.end(JSON.stringify({ cookie, launch }));
        if ((await text(socket)) === 'ok') return;
      } catch {
        // The owner may only be starting.
      }
      await delay(100);
    }
    this.#log.warn('The running instance could not be told of this launch');
  }
}
