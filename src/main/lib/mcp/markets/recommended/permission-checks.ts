import type { RunProgram } from '#main/lib/system/run-program.ts';
import { type PermissionKind, permissionKindSchema } from '#shared/mcp/recommended.ts';

/** Asks the operating system whether the application holds a permission. */
export type PlatformPermissionCheck = (
  kind: Exclude<PermissionKind, 'automation'>,
) => Promise<boolean>;

interface Deps {
  runProgram: RunProgram;
  /** Undefined on systems that have no such permissions. */
  checkPlatform: PlatformPermissionCheck | undefined;
}

const automationProbe = 'Application("System Events").name()';
const automationTimeoutMs = 3000;

/** Returns whether the permission is granted. An unknown kind never is. */
export async function checkPermission(
  kind: string,
  { runProgram, checkPlatform }: Deps,
): Promise<boolean> {
  const { data: known } = permissionKindSchema.safeParse(kind);
  if (known === undefined) return false;
  if (known !== 'automation') return (await checkPlatform?.(known)) ?? false;
  const args = ['-l', 'JavaScript', '-e', automationProbe];
  const { exitCode } = await runProgram('osascript', args, { timeout: automationTimeoutMs });
  return exitCode === 0;
}
