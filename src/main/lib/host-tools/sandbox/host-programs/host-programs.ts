import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { getShell } from '#main/lib/desktop/shell.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { CodedError } from '#shared/errors.ts';
import { resolveMacHostProgramSelection } from './executables.ts';
import { isTrustedWindowsHostProgramTarget } from './matching.ts';
import {
  type HostProgramEntry,
  type HostProgramPlatform,
  hostProgramSettings,
  type UserEntry,
} from './preferences.ts';

function findRoutingPlatform(): HostProgramPlatform | undefined {
  const { platform } = process;
  const isAllowed = AppProfile.policy.flagWhenReady('agent.vzxHostProgramRouting');
  return isAllowed && (platform === 'darwin' || platform === 'win32') ? platform : undefined;
}

/** Returns this platform's host programs for the settings, or null if it has none. */
export function listHostPrograms(platform = findRoutingPlatform()) {
  if (!platform) return null;
  const { enabled, entries } = hostProgramSettings.snapshot();
  const programs = entries
    .filter((entry) => entry.platform === platform)
    .map((entry) => ({
      id: entry.id,
      name: entry.match === 'name' ? entry.executableName : entry.executablePath,
      enabled: entry.enabled,
      isBuiltin: entry.source === 'builtin',
      isRefused: isRefused(entry),
    }));
  return { enabled, programs, isUnreadable: hostProgramSettings.read() === undefined };
}

/** Adds the program that the user picks in the system's file dialog, so that no page can name one. */
export async function pickHostProgram(): Promise<void> {
  const platform = findRoutingPlatform();
  if (!platform) return;
  const [picked] = await getShell().dialogs.open(null, { kind: 'file' });
  if (!picked) return;
  const program = platform === 'darwin' ? await resolveMacHostProgramSelection(picked) : picked;
  addHostProgram(platform, await realpath(program));
}

/** Throws `HOST_PROGRAM_UNTRUSTED` for a program that would never be allowed to run. */
export function addHostProgram(platform: HostProgramPlatform, executablePath: string): void {
  const entry: UserEntry = {
    id: randomUUID(),
    source: 'user',
    enabled: true,
    platform,
    match: 'path',
    executablePath,
  };
  if (isRefused(entry)) throw new CodedError('HOST_PROGRAM_UNTRUSTED');
  hostProgramSettings.update(({ entries }) => ({ entries: [...entries, entry] }));
}

/** On Windows, only programs in folders that need administrator rights may leave the sandbox. */
function isRefused(entry: HostProgramEntry): boolean {
  return (
    entry.platform === 'win32' &&
    entry.match === 'path' &&
    !isTrustedWindowsHostProgramTarget(entry.executablePath, [entry])
  );
}
