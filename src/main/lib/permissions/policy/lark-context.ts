import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import { matchesInDialect } from './command-matching.ts';

const coreProgram = /^lark-cli-core(?:-[\w.-]+)?$/i;
const contextOverride =
  /LARKSUITE_CLI_|NKWORK_SHIM_|DEVIZOVEV_SOURCE_|\benv\s+(?:-i|--ignore-environment)\b/i;

/** Returns why a command must not run because it would take the managed Lark CLI out of its identity, or null. */
export function larkIdentityShellBlockReason(
  command: string,
  isIdentityMode = IS_LOCAL_IDENTITY_PHASE1A,
): string | null {
  if (!isIdentityMode) return null;
  if (matchesInDialect(command, 'posix', (name) => coreProgram.test(name))) {
    return 'Direct lark-cli-core execution is blocked. Use the managed lark-cli command.';
  }
  if (
    contextOverride.test(command) &&
    matchesInDialect(command, 'posix', (name) => name === 'lark-cli')
  ) {
    return 'Feishu execution context cannot be overridden. Use the managed lark-cli command.';
  }
  return null;
}
