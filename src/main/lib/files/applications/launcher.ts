import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';

type LaunchTarget = { bundleIdentifier: string } | { path: string };

/** The fields that Node puts on the error of a child process. */
interface LaunchFailure {
  code?: string | number;
  syscall?: string;
  signal?: string | null;
  killed?: boolean;
  stderr?: string;
}

const log = createCategoryLogger('FileApplications');

/** Starts a program that outlives this one. Returns whether it started. */
export async function spawnDetachedProcess(
  command: string,
  args: string[],
  cwd?: string,
): Promise<boolean> {
  let failure = 'Failed to create detached process';
  try {
    const child = spawn(command, args, { cwd, detached: true, stdio: 'ignore' });
    failure = 'Failed to spawn detached process';
    await once(child, 'spawn');
    child.unref();
    return true;
  } catch (error) {
    log.debug(failure, { command, error: errorMessage(error) });
    return false;
  }
}

/** Awaits a launch and rethrows its failure. Calls `onUnavailable` if the launcher or the application is gone. */
export async function waitForFileApplicationLauncher(
  launch: Promise<unknown>,
  onUnavailable?: () => void,
  target?: LaunchTarget,
): Promise<void> {
  try {
    await launch;
  } catch (error) {
    if (error instanceof Error && isUnavailable(error as LaunchFailure, target)) onUnavailable?.();
    throw error;
  }
}

function isUnavailable(failure: LaunchFailure, target?: LaunchTarget): boolean {
  const { code, syscall, signal, killed, stderr = '' } = failure;
  if (typeof code === 'string') return syscall?.startsWith('spawn') ?? false;
  if (!target || code !== 1 || signal || killed) return false;
  if ('path' in target) {
    return stderr.startsWith(
      `The application ${target.path} cannot be opened for an unexpected reason, error=Error Domain=NSCocoaErrorDomain Code=260 `,
    );
  }
  return (
    stderr.trimEnd() ===
    `LSCopyApplicationURLsForBundleIdentifier() failed while trying to determine the application with bundle identifier ${target.bundleIdentifier}.`
  );
}
