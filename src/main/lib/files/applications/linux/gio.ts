import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { OpenResult } from '#shared/files/file-actions.ts';

const GIO_LAUNCH_TIMEOUT_MS = 10_000;

/** Runs `gio` and returns its output. Throws if it fails. */
export async function runGio(args: string[], env = process.env): Promise<string> {
  const timeout = GIO_LAUNCH_TIMEOUT_MS;
  if (args[0] !== 'launch') {
    // The headings that we parse are translated otherwise.
    const english = { ...env, LC_ALL: 'C.UTF-8', LANGUAGE: 'C' };
    return readProgramOutput(runProgram, 'gio', args, { env: english, timeout });
  }
  // The application inherits the pipes and the process group, so neither may be waited for or killed.
  const child = spawn('gio', args, { env, detached: true, stdio: 'ignore', timeout });
  const [code] = await once(child, 'exit');
  if (code !== 0) throw new Error(`gio launch exited with ${String(code)}`);
  return '';
}

/** Opens a path with its default application. */
export async function openLinuxDefaultPath(
  file: string,
  onSpawnFailure?: () => void,
  { env = process.env, timeoutMs = GIO_LAUNCH_TIMEOUT_MS } = {},
): Promise<OpenResult> {
  const receipt = AbortSignal.timeout(timeoutMs);
  let child: ChildProcess | undefined;
  try {
    child = spawn('gio', ['open', '--', file], { env, detached: true, stdio: 'ignore' });
    const [code, signal] = await once(child, 'exit', { signal: receipt });
    if (code === 0) return { success: true };
    return signal
      ? { success: false, reason: 'open_unknown', error: `GIO_OPEN_SIGNAL_${String(signal)}` }
      : { success: false, reason: 'open_failed', error: `GIO_OPEN_EXIT_${String(code)}` };
  } catch (error) {
    if (receipt.aborted) {
      child?.kill('SIGKILL');
      return { success: false, reason: 'open_unknown', error: 'GIO_OPEN_RECEIPT_TIMEOUT' };
    }
    if (child?.pid === undefined) onSpawnFailure?.();
    return { success: false, reason: 'open_failed', error: errorMessage(error) };
  }
}

/** Returns the absolute path that a path or a `file:` URL names. */
export async function resolveLinuxOpenPath(pathOrFileUrl: string): Promise<string> {
  const file = /^file:/i.test(pathOrFileUrl) ? fileURLToPath(pathOrFileUrl) : pathOrFileUrl;
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(file)) throw new Error('Expected a local file path');
  if (file === '' || file.includes('\0')) throw new Error('Invalid file path');
  // After a link, ".." leads elsewhere than the text suggests.
  return /(?:^|\/)\.\.?(?:\/|$)|\/$/.test(file) ? realpath(file) : path.resolve(file);
}
