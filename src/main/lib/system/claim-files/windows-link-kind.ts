import path from 'node:path';
import { type RunProgram, runProgram } from '../run-program.ts';
import type { AssertCurrent } from './source-root.ts';

export type WindowsLinkKind = 'junction' | 'dir' | 'file';

const kinds: readonly string[] = ['junction', 'dir', 'file'] satisfies WindowsLinkKind[];
const pollMs = 25;
const timeoutMs = 3000;
const maxOutputBytes = 1024;

/** The path comes in a variable, so that no character in it can become part of the command. */
const script = `
$entry = Get-Item -Force -LiteralPath $env:NK_MIGRATION_LINK_PATH
if ($entry.LinkType -eq 'Junction') { 'junction' }
elseif ($entry.LinkType -eq 'SymbolicLink') { if ($entry.PSIsContainer) { 'dir' } else { 'file' } }`;

/** Returns which kind of link is at a path on Windows, which Node cannot tell, or undefined if it is unknown. */
export async function detectWindowsLinkKind(
  file: string,
  assertCurrent: AssertCurrent,
  {
    platform = process.platform as string,
    environment = process.env,
    run = runProgram as RunProgram,
  } = {},
): Promise<WindowsLinkKind | undefined> {
  assertCurrent();
  const systemRoot = environment.SystemRoot ?? '';
  const isAbsolute = [systemRoot, file].every((value) => path.win32.isAbsolute(value));
  if (platform !== 'win32' || !isAbsolute || file.includes('\0')) return undefined;
  const stop = new AbortController();
  const poll = setInterval(() => {
    try {
      assertCurrent();
    } catch (error) {
      stop.abort(error);
    }
  }, pollMs);
  const powershell = [systemRoot, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'];
  try {
    const { exitCode, stdout } = await run(
      path.win32.join(...powershell),
      ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', script],
      {
        env: { ...environment, NK_MIGRATION_LINK_PATH: file },
        signal: stop.signal,
        timeout: timeoutMs,
        maxOutput: maxOutputBytes,
      },
    );
    assertCurrent();
    const kind = stdout.trim();
    return exitCode === 0 && kinds.includes(kind) ? (kind as WindowsLinkKind) : undefined;
  } finally {
    clearInterval(poll);
  }
}
