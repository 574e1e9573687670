import { lstat, readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Earlier versions put this comment above the line with which they extended the PATH. */
export const XEPO_PATH_MARKER = '# Added by NuvikWork for xepo';

interface ProfileDeps {
  homeDirectory: string;
  environment: NodeJS.ProcessEnv;
  platform: NodeJS.Platform;
  log: CategoryLogger;
}

/** Removes what earlier versions have added to the user's shell profile. Never throws. */
export async function cleanupOldPathMarker({
  homeDirectory,
  environment,
  platform,
  log,
}: ProfileDeps): Promise<void> {
  if (platform === 'win32') return;
  const profile = path.join(homeDirectory, profileNameOf(environment.SHELL ?? ''));
  // This keeps the bytes of any encoding.
  const text = await readFile(profile, 'latin1').catch(() => undefined);
  if (text === undefined) return;
  const lines = text.split('\n');
  const isMarked = (line: string | undefined): boolean => line?.includes(XEPO_PATH_MARKER) ?? false;
  const kept = lines.filter(
    (line, index) => !isMarked(line) && !(isMarked(lines[index - 1]) && isPathExport(line)),
  );
  if (kept.length === lines.length) return;
  try {
    // Many users keep their profile elsewhere and link to it.
    const target = await realpath(profile);
    const mode = (await lstat(target)).mode & 0o777;
    await writeFileAtomic(target, Buffer.from(kept.join('\n'), 'latin1'), { mode });
    const count = lines.length - kept.length;
    log.info(`Cleaned up ${count} old PATH marker line(s) from ${profile}`);
  } catch (error) {
    log.warn(`Failed to cleanup old PATH marker: ${errorMessage(error)}`);
  }
}

function profileNameOf(shell: string): string {
  if (shell.includes('zsh')) return '.zshrc';
  return shell.includes('bash') ? '.bashrc' : '.profile';
}

function isPathExport(line: string): boolean {
  return /^export\s+PATH=.*\$PATH/.test(line.replace(/^[#\s]+/, ''));
}
