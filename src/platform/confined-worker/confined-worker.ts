import { execFile, spawn } from 'node:child_process';
import { existsSync, realpathSync } from 'node:fs';
import type { Duplex, Readable, Writable } from 'node:stream';
import { promisify } from 'node:util';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { createThrottle, FramePeer } from './frames.ts';
import { createProcessFilter } from './process-filter.ts';

const run = promisify(execFile);
const resourceLimiter = '/usr/bin/prlimit';
export const systemBubblewrap = '/usr/bin/bwrap';

/** `--unshare-all` includes the network, so not even this computer's own ports can be reached. */
export const isolationArguments = words(
  '--unshare-all --unshare-user --disable-userns --cap-drop ALL --die-with-parent --new-session --clearenv',
);

export interface ConfinedWorkerOptions {
  /** The foreign code and its data, which the worker sees read-only as `/app`. */
  folder: string;
  /** Our own program around that code. Its folder appears as `/program`. */
  program: { folder: string; file: string; arguments?: readonly string[] };
  memoryMb?: number;
  /** A worker that does not answer for this long is ended, because it is caught in a loop. */
  pulseMs?: number;
  /**
   * A program in our folder that lets the user debug the worker, through a channel of its own. Node's permissions forbid
   * every debugger, so they are left out, and Bubblewrap confines the worker alone.
   */
  debuggerFile?: string;
  bubblewrap?: string;
  answer: (method: string, params: unknown) => unknown;
  onOutput?: (text: string, stream: 'stdout' | 'stderr') => void;
}

export interface ConfinedWorker {
  readonly pid: number;
  readonly peer: FramePeer;
  /** Reaches the debugger, if there is one. */
  readonly debuggerChannel: Duplex | null;
  /** Settles once the worker and everything in it has ended. */
  readonly exited: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  stop: () => void;
}

/**
 * Runs foreign code with no files but its folder, no network, no other processes and bounded memory. It ends with this
 * process, and when it breaks the protocol. Where the system offers no sandbox, it fails: there is no weaker way to run
 * such code. `findConfinementObstacle` says why.
 */
export async function startConfinedWorker(options: ConfinedWorkerOptions): Promise<ConfinedWorker> {
  const { memoryMb = 512, pulseMs = 10_000, bubblewrap = systemBubblewrap } = options;
  const node = realpathSync(process.execPath);
  const files = [node, ...(await findLibraries(node))];
  const bind = (source: string, target = source): string[] => ['--ro-bind', source, target];
  const { folder, file, arguments: programArguments = [] } = options.program;
  const { debuggerFile } = options;
  const child = spawn(
    resourceLimiter,
    [
      // This bounds buffers and WebAssembly. The option of Node below bounds only objects.
      `--data=${memoryMb * 1024 * 1024}`,
      '--core=0',
      '--',
      bubblewrap,
      ...isolationArguments,
      ...words('--seccomp 4 --proc /proc --dev /dev'),
      ...files.flatMap((source) => bind(source, source === node ? '/node' : source)),
      ...bind(realpathSync(folder), '/program'),
      ...bind(realpathSync(options.folder), '/app'),
      // There is no time zone inside.
      ...words('--remount-ro / --chdir /app --setenv NODE_NO_WARNINGS 1 --setenv TZ'),
      Intl.DateTimeFormat().resolvedOptions().timeZone,
      '/node',
      `--max-old-space-size=${Math.round(memoryMb / 2)}`,
      // A worker does little at a time, and many may run.
      ...words('--max-semi-space-size=1 --v8-pool-size=1'),
      // The second wall. Alone it would not do: it leaves the network and other processes open.
      ...(debuggerFile
        ? ['--no-addons', `--import=/program/${debuggerFile}`]
        : permissionArguments),
      `/program/${file}`,
      ...programArguments,
    ],
    {
      env: {},
      detached: true,
      stdio: ['ignore', 'pipe', 'pipe', 'pipe', 'pipe', debuggerFile ? 'pipe' : 'ignore'],
    },
  );
  const exited = new Promise<Awaited<ConfinedWorker['exited']>>((resolve) => {
    child.on('error', () => resolve({ code: null, signal: null }));
    child.on('exit', (code, signal) => resolve({ code, signal }));
  });
  const [, output, errors, channel, filter, debuggerChannel] = child.stdio as unknown as [
    null,
    Readable,
    Readable,
    Duplex,
    Writable,
    Duplex | null,
  ];
  filter.on('error', () => {}).end(createProcessFilter());
  const stop = (): void => void child.kill('SIGKILL');
  const forward = (readable: Readable, stream: 'stdout' | 'stderr'): void => {
    const slowDown = createThrottle(readable);
    readable.on('data', (chunk: Buffer) => {
      const text = chunk.subarray(0, 8192).toString();
      options.onOutput?.(text, stream);
      // Each line becomes an entry of the log.
      slowDown(text.split('\n').length, chunk.length);
    });
  };
  forward(output, 'stdout');
  forward(errors, 'stderr');
  const peer = new FramePeer(channel, { answer: options.answer, onBroken: stop });
  // At a breakpoint, a worker does not answer.
  if (!debuggerChannel) {
    const pulse = setInterval(() => {
      peer.call('ping', null, pulseMs).catch(stop);
    }, pulseMs).unref();
    void exited.then(() => clearInterval(pulse));
  }
  if (child.pid === undefined) {
    throw new CodedError('CONFINEMENT_UNAVAILABLE', {
      message: `${resourceLimiter} did not start`,
    });
  }
  return { pid: child.pid, peer, debuggerChannel, exited, stop };
}

const permissionArguments = [
  process.allowedNodeEnvironmentFlags.has('--permission')
    ? '--permission'
    : '--experimental-permission',
  '--allow-fs-read=/app/*',
  '--allow-fs-read=/program/*',
];

let libraries: Promise<string[]> | undefined;

/** Returns the files that the Node program is linked with, which differ between distributions. */
function findLibraries(node: string): Promise<string[]> {
  libraries ??= run('/usr/bin/ldd', [node]).then(({ stdout }) => stdout.match(/\/\S+/g) ?? []);
  return libraries;
}

/** Says why foreign code cannot be confined on this computer. Returns undefined if it can. */
export async function findConfinementObstacle(
  bubblewrap = systemBubblewrap,
): Promise<string | undefined> {
  if (process.platform !== 'linux') return `No sandbox for applications on ${process.platform}`;
  const missing = [bubblewrap, resourceLimiter].find((program) => !existsSync(program));
  if (missing) return `${missing} is not installed`;
  try {
    const mounts = words('--ro-bind / / --proc /proc --dev /dev');
    await run(bubblewrap, [...isolationArguments, ...mounts, '/bin/true'], { timeout: 10_000 });
    return undefined;
  } catch (error) {
    return errorMessage(error);
  }
}

function words(text: string): string[] {
  return text.split(' ');
}
