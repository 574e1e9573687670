import path from 'node:path';

/** Returns the system's own PowerShell, so that no program of that name on the search path runs instead. */
export function resolvePowerShellExecutable(environment = process.env): string {
  const root = environment.SystemRoot ?? environment.windir;
  if (!root) return 'powershell.exe';
  return path.win32.join(root, String.raw`System32\WindowsPowerShell\v1.0\powershell.exe`);
}
