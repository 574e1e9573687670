import { type ChildProcess, spawn, type SpawnOptions } from 'node:child_process';
import { Readable } from 'node:stream';
import { getBundledVzxWindowsResourcePath } from '../sandbox-resources.ts';

type StartReport = { pid: number } | { win32Error: number };

/** ERROR_DLL_INIT_FAILED stands for every start that fails without a code. */
const unknownStartError = 1114;
const reportLength = 8;
/** Matters only if a child of the launcher keeps the stream open. Otherwise its close ends the wait. */
const lateReportMs = 2000;

/** Starts a host program through the Windows launcher. `started` never rejects. */
export function spawnWindowsHookHostProgram(
  targetPath: string,
  request: { commandLine: string; mergeStderr: boolean },
  spawnOptions: SpawnOptions,
  launcherPath = getBundledVzxWindowsResourcePath(
    'vzx-cli-launcher.exe',
    process.env.DEVIZOVEV_VZX_CLI_LAUNCHER_PATH,
  ),
): { child: ChildProcess; started: Promise<StartReport> } {
  const mode = request.mergeStderr ? 'merge' : 'split';
  const child = spawn(
    launcherPath,
    ['--vzx-host-child-hook', targetPath, request.commandLine, mode],
    {
      ...spawnOptions,
      stdio: ['pipe', 'pipe', 'pipe', 'pipe'],
    },
  );
  return { child, started: readStartReport(child) };
}

function readStartReport(child: ChildProcess): Promise<StartReport> {
  return new Promise((resolve) => {
    const fail = (): void => resolve({ win32Error: unknownStartError });
    // The exit may be announced before the report that the launcher wrote just ahead of it.
    child.on('error', fail).on('exit', () => setTimeout(fail, lateReportMs).unref());
    const stream = child.stdio[3];
    if (!(stream instanceof Readable)) return fail();
    let received = Buffer.alloc(0);
    stream.on('error', fail).on('close', fail);
    stream.on('data', (chunk: Buffer) => {
      received = Buffer.concat([received, chunk]);
      if (received.length < reportLength) return;
      const code = received.readUInt32LE(0);
      const pid = received.readUInt32LE(4);
      resolve(code !== 0 || pid === 0 ? { win32Error: code || unknownStartError } : { pid });
      stream.destroy();
    });
  });
}
