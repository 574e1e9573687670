import type { ChildProcessByStdio } from 'node:child_process';
import { once } from 'node:events';
import { createReadStream } from 'node:fs';
import path from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { text as readText } from 'node:stream/consumers';
import {
  deserializeMessage,
  type JSONRPCMessage,
  serializeMessage,
  type Transport,
} from '@modelcontextprotocol/client';
import { getDefaultEnvironment } from '@modelcontextprotocol/client/stdio';
import spawn from 'cross-spawn';
import { getProxyEnvironment } from '#main/lib/network/proxy/proxy-environment.ts';
import { resolveTlsRuntimeEnvironment } from '#main/lib/network/tls-environment.ts';
import { registerTaskChildProcess } from '#main/lib/system/platform/task-process-roles.ts';
import { forceKillProcessTree } from '#main/lib/system/lifecycle/force-kill.ts';
import type { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { killProcessTree } from '#platform/system/process-tree.ts';
import { delay } from '#shared/async/abort.ts';
import { errorCode } from '#shared/errors.ts';
import type { ProgramServerConfig } from '#shared/mcp/server-config.ts';

const maxMessageBytes = 64 * 1024 * 1024;
const maxErrorTextLength = 2000;
const envLine = '#!/usr/bin/env ';
const errorTextPauseMs = 5;
/** How long a program gets to exit after its input closes, and again after SIGTERM. */
const exitGraceMs = 700;
const outputDrainMs = 300;
/** A program that floods its output gets at most a tenth of our time. The full pipe blocks it. */
const throttleFactor = 9;
const throttleThresholdMs = 2;

/** Returns the `PATH` of the user's own shell. A desktop launcher passes on a shorter one. */
export type FindUserPath = () => Promise<string | undefined>;

type Program = ChildProcessByStdio<Writable, Readable, Readable>;

/** Carries MCP messages over a child process's standard streams, and ends its whole process tree on close. */
export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  readonly #config: ProgramServerConfig;
  readonly #watchdog: OrphanWatchdog;
  readonly #workingDirectory: string;
  readonly #findUserPath: FindUserPath | undefined;
  #program: Program | undefined;
  #ended: Promise<void> = Promise.resolve();
  #isClosed = false;
  #line: Buffer[] = [];
  #lineBytes = 0;
  #errorText = '';

  constructor(
    config: ProgramServerConfig,
    watchdog: OrphanWatchdog,
    workingDirectory: string,
    findUserPath?: FindUserPath,
  ) {
    this.#workingDirectory = workingDirectory;
    this.#findUserPath = findUserPath;
    this.#config = config;
    this.#watchdog = watchdog;
  }

  /** The end of the program's error output. */
  get errorText(): string {
    return this.#errorText.trim();
  }

  async start(): Promise<void> {
    try {
      await this.#spawn(await this.#findInterpreterPath());
    } catch (error) {
      const userPath = errorCode(error) === 'ENOENT' ? await this.#findUserPath?.() : undefined;
      if (userPath === undefined) throw error;
      await this.#spawn(userPath);
    }
  }

  /** A script such as npx can be given by its full path although only the user's shell finds its interpreter. */
  async #findInterpreterPath(): Promise<string | undefined> {
    if (!(await isEnvScript(this.#config.command))) return undefined;
    const userPath = await this.#findUserPath?.();
    return userPath && [process.env.PATH, userPath].filter(Boolean).join(path.delimiter);
  }

  async #spawn(searchPath: string | undefined): Promise<void> {
    // The connector may have been switched off while the user's shell was asked.
    if (this.#isClosed) throw new Error('The program has ended');
    const { command, args = [], env } = this.#config;
    const marker = this.#watchdog.prepare();
    const program = spawn(command, args, {
      cwd: this.#workingDirectory,
      env: resolveTlsRuntimeEnvironment({
        ...getDefaultEnvironment(),
        ...(searchPath !== undefined && { PATH: searchPath }),
        ...getProxyEnvironment(),
        ...env,
        ...marker,
      }),
      detached: process.platform !== 'win32',
      windowsHide: true,
      stdio: ['pipe', 'pipe', 'pipe'],
    }) as Program;
    registerTaskChildProcess(program, { role: 'connector' });
    if (program.pid) this.#watchdog.add(program.pid);
    program.stdout.on('data', (chunk: Buffer) => this.#receive(chunk, program));
    program.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#errorText = (this.#errorText + text).slice(-maxErrorTextLength);
      program.stderr.pause();
      setTimeout(() => program.stderr.resume(), errorTextPauseMs);
    });
    // Pending requests fail when the program exits, so a broken pipe needs no handling.
    program.stdin.on('error', () => {});
    await once(program, 'spawn');
    program.on('error', (error) => this.onerror?.(error));
    this.#program = program;
    this.#ended = this.#waitForExit(program);
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const input = this.#program?.stdin;
    if (!input?.writable) throw new Error('The program has ended');
    if (!input.write(serializeMessage(message))) await once(input, 'drain');
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    const program = this.#program;
    if (!program) return;
    program.stdin.end();
    if (await this.#exitsInTime()) return;
    killProcessTree(program.pid, 'SIGTERM');
    if (await this.#exitsInTime()) return;
    if (await forceKillProcessTree(program.pid, 'connector-close')) await this.#ended;
  }

  async #waitForExit(program: Program): Promise<void> {
    const closed = new Promise((resolve) => program.once('close', resolve));
    await new Promise((resolve) => program.once('exit', resolve));
    const group = program.pid!;
    // Its child processes may still be running.
    killProcessTree(group);
    this.#watchdog.drop(group);
    this.#program = undefined;
    // Error output may still be buffered. The wait is bounded because another process may hold the pipe.
    await Promise.race([closed, delay(outputDrainMs)]);
    this.onclose?.();
  }

  async #exitsInTime(): Promise<boolean> {
    return Promise.race([this.#ended.then(() => true), delay(exitGraceMs).then(() => false)]);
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
      this.#errorText = 'The program sent a message that exceeds the size limit';
      killProcessTree(program.pid);
      return;
    }
    const work = performance.now() - startedAt;
    if (work < throttleThresholdMs) return;
    program.stdout.pause();
    setTimeout(() => program.stdout.resume(), work * throttleFactor);
  }

  #deliver(line: Buffer): void {
    // Some servers print banners on standard output.
    if (line[0] !== 0x7b) return;
    try {
      this.onmessage?.(deserializeMessage(line.toString('utf8')));
    } catch (error) {
      this.onerror?.(error as Error);
    }
  }
}

/** Returns whether the file is a script whose interpreter is looked up on the `PATH`. */
async function isEnvScript(file: string): Promise<boolean> {
  if (!path.isAbsolute(file)) return false;
  // If the file cannot be read, its start tells why.
  const start = await readText(createReadStream(file, { end: envLine.length - 1 })).catch(() => '');
  return start === envLine;
}
