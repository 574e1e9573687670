import { constants, openSync } from 'node:fs';
import path from 'node:path';
import { resolvePowerShellExecutable } from '#platform/system/powershell.ts';
import { errorCode } from '#shared/errors.ts';
import type { Command, NativeSystem } from '../system.ts';

const browsers = [
  'Google/Chrome/Application/chrome.exe',
  'Microsoft/Edge/Application/msedge.exe',
  'Chromium/Application/chrome.exe',
];
const programFolders = ['LOCALAPPDATA', 'ProgramFiles', 'ProgramFiles(x86)'];

/** Node hands this flag on to libuv, which calls it UV_FS_O_EXLOCK. */
const exclusiveLock = 0x10000000;

const keepAwakeScript = `
$ErrorActionPreference = 'Stop'
$kernel = Add-Type -PassThru -Name Kernel -Namespace KeepAwake -MemberDefinition '
  [DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint state);'
# ES_CONTINUOUS and ES_SYSTEM_REQUIRED
if ($kernel::SetThreadExecutionState([uint32]2147483649) -eq 0) { exit 1 }
[Console]::Out.WriteLine([Console]::In.ReadLine())
[void][Console]::In.ReadToEnd()`;

export const windows: NativeSystem = {
  hasDisplay: () => true,
  browsers(environment) {
    const folders = programFolders.flatMap((name) => environment[name] ?? []);
    return browsers.flatMap((name) => folders.map((folder) => path.join(folder, name)));
  },
  drives: Array.from('CDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `${letter}:\\`),
  // Unlike "start", it takes the target as it is, whatever characters a file's name has.
  open: (target) => ['rundll32.exe', 'url.dll,FileProtocolHandler', target],
  reveal: (file) => ['explorer.exe', '/select,', file],
  // It returns mostly 1, whatever happens.
  revealExitCodes: [0, 1],
  keepAwake() {
    const code = Buffer.from(keepAwakeScript, 'utf16le').toString('base64');
    return powerShell('-EncodedCommand', code);
  },
  screenLock: () => ({
    command: powerShell(
      '-Command',
      // The program that shows the lock screen runs in each locked session.
      '@(Get-Process LogonUI -ErrorAction Ignore).SessionId -contains (Get-Process -Id $PID).SessionId',
    ),
    locked: /true/i,
  }),
  socketIn: (directory) => `\\\\.\\pipe\\${path.basename(directory)}`,
  holdFile(file) {
    try {
      return openSync(file, constants.O_RDWR | constants.O_CREAT | exclusiveLock);
    } catch (error) {
      if (errorCode(error) === 'EBUSY') return undefined;
      throw error;
    }
  },
};

function powerShell(...args: string[]): Command {
  return [resolvePowerShellExecutable(), '-NoProfile', '-NonInteractive', ...args];
}
