import { execFile } from 'node:child_process';
import { userInfo } from 'node:os';
import { promisify } from 'node:util';

interface SystemUserOptions {
  platform?: NodeJS.Platform;
  loginName?: string;
  /** Runs a program and returns its output. */
  run?: (program: string, args: string[]) => Promise<string>;
}

const lookupTimeoutMs = 3000;
const windowsLookup =
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8; ' +
  '([adsi]"WinNT://$env:USERDOMAIN/$env:USERNAME,user").FullName';

/** Returns the user's full name if the operating system knows one, otherwise the login name. */
export async function readSystemUserName(options: SystemUserOptions = {}): Promise<string> {
  const { platform = process.platform, loginName = readLoginName(), run = runProgram } = options;
  const readFullName = async (): Promise<string> => {
    if (platform === 'darwin') return run('id', ['-F']);
    if (platform === 'win32')
      return run('powershell.exe', ['-NoProfile', '-Command', windowsLookup]);
    // The fifth field holds the full name, followed by office and phone numbers.
    const entry = await run('getent', ['passwd', loginName]);
    return entry.split(':')[4]?.split(',')[0] ?? '';
  };
  return (await readFullName().catch(() => '')).trim() || loginName;
}

function readLoginName(): string {
  try {
    return userInfo().username;
  } catch {
    // A container may run under a user id that has no entry in the user database.
    return process.env.USER || process.env.LOGNAME || 'user';
  }
}

async function runProgram(program: string, args: string[]): Promise<string> {
  const options = { timeout: lookupTimeoutMs, windowsHide: true };
  return (await promisify(execFile)(program, args, options)).stdout;
}
