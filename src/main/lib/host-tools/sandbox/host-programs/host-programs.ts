import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { getShell } from '#main/lib/desktop/shell.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { resolveMacHostProgramSelection } from './executables.ts';
import { type HostProgramPlatform, hostProgramSettings } from './preferences.ts';

function findRoutingPlatform(): HostProgramPlatform | undefined {
  const { platform } = process;
  const isAllowed = AppProfile.policy.flagWhenReady('agent.vzxHostProgramRouting');
  return isAllowed && (platform === 'darwin' || platform === 'win32') ? platform : undefined;
}

/** Returns this platform's host programs for the settings, or null if it has none. */
export function listHostPrograms() {
  const platform = findRoutingPlatform();
  if (!platform) return null;
  const { enabled, entries } = hostProgramSettings.snapshot();
  const programs = entries
    .filter((entry) => entry.platform === platform)
    .map((entry) => ({
      id: entry.id,
      name: entry.match === 'name' ? entry.executableName : entry.executablePath,
      enabled: entry.enabled,
      isBuiltin: entry.source === 'builtin',
    }));
  return { enabled, programs };
}

/** Adds the program that the user picks in the system's file dialog, so that no page can name one. */
export async function pickHostProgram(): Promise<void> {
  const platform = findRoutingPlatform();
  if (!platform) return;
  const [picked] = await getShell().dialogs.open(null, { kind: 'file' });
  if (!picked) return;
  const program = platform === 'darwin' ? await resolveMacHostProgramSelection(picked) : picked;
  const executablePath = await realpath(program);
  hostProgramSettings.update(({ entries }) => ({
    entries: [
      ...entries,
      { id: randomUUID(), source: 'user', enabled: true, platform, match: 'path', executablePath },
    ],
  }));
}
