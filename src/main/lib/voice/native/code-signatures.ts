import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** Runs `codesign` of macOS. Rejects with its exit `code` and `stderr` if it fails. */
export type RunCodesign = (
  args: string[],
  signal: AbortSignal,
) => Promise<{ stdout: string; stderr: string }>;

interface Options {
  signal: AbortSignal;
  run: RunCodesign;
}

/** Returns the Apple team that has signed a file with its Developer ID, or undefined if none has. */
export async function readMacDeveloperIdTeam(
  path: string,
  { signal, run }: Options,
): Promise<string | undefined> {
  let output: { stdout: string; stderr: string };
  try {
    output = await run(['--display', '--verbose=4', path], signal);
  } catch (error) {
    if (isUnsigned(error, path)) return undefined;
    throw error;
  }
  const lines = `${output.stdout}\n${output.stderr}`.split(/\r?\n/);
  const isDeveloperId = lines.some((line) =>
    line.startsWith('Authority=Developer ID Application:'),
  );
  if (!isDeveloperId || lines.includes('Signature=adhoc')) return undefined;
  return lines.map((line) => /^TeamIdentifier=([A-Z0-9]{10})$/.exec(line)?.[1]).find(Boolean);
}

/**
 * Returns the team of the host program if it has signed every resource, too. Throws otherwise; load none of the resources
 * then.
 */
export async function verifyNativeResourceSignatures(
  hostPath: string,
  resourcePaths: readonly string[],
  { signal, run }: Options,
): Promise<string> {
  const team = await readMacDeveloperIdTeam(hostPath, { signal, run });
  if (team === undefined) throw new CodedError('KXAUDIO_HOST_SIGNATURE_REQUIRED');
  assertNotAborted(signal);
  // The numbers mark the certificates with which Apple issues Developer IDs for applications.
  const requirement = [
    'anchor apple generic',
    'certificate 1[field.1.2.840.113635.100.6.2.6] exists',
    'certificate leaf[field.1.2.840.113635.100.6.1.13] exists',
    `certificate leaf[subject.OU] = "${team}"`,
  ].join(' and ');
  await run(['--verify', '--strict', `-R=${requirement}`, ...resourcePaths], signal);
  assertNotAborted(signal);
  return team;
}

function isUnsigned(error: unknown, path: string): boolean {
  if (!isRecord(error) || error.code !== 1 || typeof error.stderr !== 'string') return false;
  return error.stderr.trim() === `${path}: code object is not signed at all`;
}

function assertNotAborted(signal: AbortSignal): void {
  if (signal.aborted) throw new CodedError('KXAUDIO_SIGNATURE_ABORTED');
}
