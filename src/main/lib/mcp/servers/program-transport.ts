import { once } from 'node:events';
import path from 'node:path';
import {
  deserializeMessage,
  type JSONRPCMessage,
  serializeMessage,
  type Transport,
} from '@modelcontextprotocol/client';
import { getDefaultEnvironment } from '@modelcontextprotocol/client/stdio';
import spawn from 'cross-spawn';
import { getProxyEnvironment } from '#main/lib/network/proxy/proxy-environment.ts';
import {
  authorityVariables,
  resolveTlsRuntimeEnvironment,
} from '#main/lib/network/tls-environment.ts';
import { SupervisedProcess } from '#main/lib/system/lifecycle/child-process.ts';
import { MessageMeter } from '#main/lib/system/message-meter.ts';
import type { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import type { ProgramServerConfig } from '#shared/mcp/server-config.ts';
import { restAfter } from './throttle.ts';

/** What programs get besides the few variables of every system. On Linux, the desktop's let them open a browser. */
const inheritedVariables = [
  ...authorityVariables,
  'DBUS_SESSION_BUS_ADDRESS',
  'DISPLAY',
  'LANG',
  'WAYLAND_DISPLAY',
  'XAUTHORITY',
  'XDG_CURRENT_DESKTOP',
  'XDG_RUNTIME_DIR',
];

/** Returns the `PATH` of the user's own shell. A desktop launcher passes on a shorter one. */
export type FindUserPath = () => Promise<string | undefined>;

/** Carries MCP messages over a child process's standard streams, and ends its whole process tree on close. */
export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  readonly #config: ProgramServerConfig;
  readonly #watchdog: OrphanWatchdog;
  readonly #workingDirectory: string;
  readonly #findUserPath: FindUserPath | undefined;
  #program: SupervisedProcess | undefined;
  #isClosed = false;
  #line: Buffer[] = [];
  #meter = new MessageMeter();
  #protocolFailure: string | undefined;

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
    return this.#protocolFailure ?? this.#program?.errorText ?? '';
  }

  async start(): Promise<void> {
    const userPath = await this.#findUserPath?.();
    // The connector may have been switched off while the user's shell was asked.
    if (this.#isClosed) throw new Error('The program has ended');
    const { command, args = [], env } = this.#config;
    const program = new SupervisedProcess(command, args, {
      cwd: this.#workingDirectory,
      env: resolveTlsRuntimeEnvironment({
        ...getDefaultEnvironment(),
        ...Object.fromEntries(inheritedVariables.map((name) => [name, process.env[name]])),
        // A system often has an older version of what the user has installed.
        PATH: [userPath, process.env.PATH].filter(Boolean).join(path.delimiter),
        ...getProxyEnvironment(),
        ...env,
      }),
      watchdog: this.#watchdog,
      role: { role: 'connector' },
      spawn,
    });
    this.#program = program;
    program.collectErrorText();
    await program.started;
    const { child } = program;
    child.stdout.on('data', (chunk: Buffer) => this.#receive(chunk, program));
    child.on('error', (error) => this.onerror?.(error));
    void program.exited.then(() => this.onclose?.());
  }

  async send(message: JSONRPCMessage): Promise<void> {
    const input = this.#program?.child.stdin;
    if (!input?.writable) throw new Error('The program has ended');
    if (!input.write(serializeMessage(message))) await once(input, 'drain');
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    await this.#program?.end('connector-close');
  }

  #receive(chunk: Buffer, program: SupervisedProcess): void {
    const startedAt = performance.now();
    try {
      let start = 0;
      for (let end = chunk.indexOf(10); end !== -1; end = chunk.indexOf(10, start)) {
        this.#collect(chunk.subarray(start, end));
        start = end + 1;
        this.#deliver(Buffer.concat(this.#line));
        this.#line = [];
        this.#meter = new MessageMeter();
      }
      this.#collect(chunk.subarray(start));
    } catch {
      this.#protocolFailure = 'The program sent a message that exceeds the size limit';
      program.kill();
      return;
    }
    const rest = restAfter(performance.now() - startedAt);
    if (rest === 0) return;
    const { stdout } = program.child;
    // The full pipe blocks the program.
    stdout.pause();
    setTimeout(() => stdout.resume(), rest);
  }

  #collect(part: Buffer): void {
    this.#meter.add(part);
    this.#line.push(part);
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
