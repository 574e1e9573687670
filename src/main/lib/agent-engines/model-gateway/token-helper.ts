import { chmod, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';

const runAsScriptVariable = 'NUVIKWORK_RUN_AS_SCRIPT';

/** Writes the script that an engine runs to fetch its key, and returns its path. */
export async function ensureMaasTokenHelperWrapper({
  directory = getDevizovevPath('bin'),
  platform = process.platform,
  executable = process.execPath,
} = {}): Promise<string> {
  const isWindows = platform === 'win32';
  const quote = isWindows ? quoteForBatch : quoteForBash;
  const command = [executable, getMaasTokenHelperPath()].map(quote).join(' ');
  const script = isWindows
    ? `@echo off\r\nset ${runAsScriptVariable}=1\r\n${command} %*\r\n`
    : `#!/bin/bash\n${runAsScriptVariable}=1 exec ${command} "$@"\n`;
  const file = path.join(directory, `fetch-maas-token.${isWindows ? 'cmd' : 'sh'}`);
  await mkdir(directory, { recursive: true });
  await writeFileAtomic(file, script, { mode: 0o755 });
  // The umask may have removed bits.
  if (!isWindows) await chmod(file, 0o755);
  return file;
}

/** Returns the command line that prints a key. The helper's time-out stays below the life of the current key. */
export function buildEngineAuthCommand(
  wrapper: string,
  ttlMs: number | undefined,
  platform = process.platform,
): string {
  const timeoutMs = Math.max(1000, Math.min(ttlMs ?? Infinity, 15_000));
  return `${platform === 'win32' ? `"${wrapper}"` : quoteForBash(wrapper)} ${timeoutMs}`;
}

function getMaasTokenHelperPath(): string {
  return path.join(applicationDirectory(), 'resources', 'engines', 'fetch-maas-token.mjs');
}

function quoteForBatch(text: string): string {
  return `"${text.replaceAll('%', '%%')}"`;
}
