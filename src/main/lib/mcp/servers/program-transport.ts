import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import type { Readable, Writable } from 'node:stream';
import {
  deserializeMessage,
  type JSONRPCMessage,
  serializeMessage,
  type Transport,
} from '@modelcontextprotocol/client';
import { getDefaultEnvironment } from '@modelcontextprotocol/client/stdio';
import { resolveTlsRuntimeEnvironment } from '#main/lib/network/tls-environment.ts';
import type { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { killProcessTree } from '#platform/system/process-tree.ts';
import { delay } from '#shared/async/abort.ts';
import type { ProgramServerConfig } from '#shared/mcp/server-config.ts';

const maxMessageBytes = 64 * 1024 * 1024;
const keptErrorText = 2000;
const errorTextPause = 5;
/** How long a program may take to end by itself, and then again after it was told to. */
const endGrace = 700;
const lastWords = 300;
/** A program that talks without pause gets a tenth of our time; the pipe makes it wait. */
const pausePerWork = 9;
const unnoticedWork = 2;

type Program = ChildProcessByStdio<Writable, Readable, Readable>;

/** Messages over the standard input and output of a program, which leaves nothing behind when it ends. */
export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  readonly #config: ProgramServerConfig;
  readonly #watchdog: OrphanWatchdog;
  #program: Program | undefined;
  #ended: Promise<void> = Promise.resolve();
  #line: Buffer[] = [];
  #lineBytes = 0;
  #errorText = '';

  constructor(config: ProgramServerConfig, watchdog: OrphanWatchdog) {
    this.#config = config;
    this.#watchdog = watchdog;
  }

  /** The last that the program said to its user. */
  get errorText(): string {
    return this.#errorText.trim();
  }

  async start(): Promise<void> {
    const { command, args = [], env } = this.#config;
    this.#watchdog.prepare();
    const program = spawn(command, args, {
      // Not ours: package runners read settings from where they are started.
      cwd: homedir(),
      env: resolveTlsRuntimeEnvironment({ ...getDefaultEnvironment(), ...env }),
      detached: process.platform !== 'win32',
      windowsHide: true,
      stdio: ['pipe', 'pipe', 'pipe'],
    });
    if (program.pid) this.#watchdog.add(program.pid);
    program.stdout.on('data', (chunk: Buffer) => this.#receive(chunk, program));
    program.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#errorText = (this.#errorText + text).slice(-keptErrorText);
      program.stderr.pause();
      setTimeout(() => program.stderr.resume(), errorTextPause);
    });
    // Whoever waits for an answer learns from the end of the program that none will come.
    program.stdin.on('error', () => {});
    program.on('error', (error) => this.onerror?.(error));
    await once(program, 'spawn');
    this.#program = program;
    this.#ended = this.#waitForEnd(program);
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const input = this.#program?.stdin;
    if (!input?.writable) throw new Error('The program has ended');
    if (!input.write(serializeMessage(message))) await once(input, 'drain');
  }

  async close(): Promise<void> {
    const program = this.#program;
    if (!program) return;
    program.stdin.end();
    if (await this.#endsInTime()) return;
    killProcessTree(program.pid, 'SIGTERM');
    if (await this.#endsInTime()) return;
    killProcessTree(program.pid);
    await this.#ended;
  }

  async #waitForEnd(program: Program): Promise<void> {
    const closed = new Promise((resolve) => program.once('close', resolve));
    await new Promise((resolve) => program.once('exit', resolve));
    const group = program.pid!;
    // What it has started may still be there.
    killProcessTree(group);
    this.#watchdog.drop(group);
    this.#program = undefined;
    // Its last words are still on their way, but somebody else may hold its output open.
    await Promise.race([closed, delay(lastWords)]);
    this.onclose?.();
  }

  async #endsInTime(): Promise<boolean> {
    return Promise.race([this.#ended.then(() => true), delay(endGrace).then(() => false)]);
  }

  #receive(chunk: Buffer, program: Program): void {
    const startedAt = performance.now();
    let start = 0;
    for (let end = chunk.indexOf(10); end !== -1; end = chunk.indexOf(10, start)) {
      this.#line.push(chunk.subarray(start, end));
      start = end + 1;
      this.#deliver(Buffer.concat(this.#line));
      this.#line = [];
      this.#lineBytes = 0;
    }
    this.#line.push(chunk.subarray(start));
    this.#lineBytes += chunk.length - start;
    if (this.#lineBytes > maxMessageBytes) {
      this.#errorText = 'The program sent a message without end';
      killProcessTree(program.pid);
      return;
    }
    const work = performance.now() - startedAt;
    if (work < unnoticedWork) return;
    program.stdout.pause();
    setTimeout(() => program.stdout.resume(), work * pausePerWork);
  }

  #deliver(line: Buffer): void {
    // Some programs print notes for people where only messages belong.
    if (line[0] !== 0x7b) return;
    try {
      this.onmessage?.(deserializeMessage(line.toString('utf8')));
    } catch (error) {
      this.onerror?.(error as Error);
    }
  }
}
