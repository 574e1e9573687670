const credentialOptions =
  /^--(?:app|app-id|app-secret|user|user-open-id|profile|config|config-dir|token|access-token|auth-proxy|endpoint|base-url|brand)$/i;
/** These stand before the subcommand, and are followed by a value unless it is attached with "=". */
const valueOptions = new Set(['--format', '--fields', '--jq', '--output', '--timeout', '--as']);
const flags = new Set([
  '--help',
  '-h',
  '--version',
  '--debug',
  '--dry-run',
  '--page-all',
  '--yes',
  '-y',
]);
const managementCommands = new Set([
  'auth',
  'config',
  'profile',
  'profiles',
  'extension',
  'self-update',
  'update',
  'install',
  'uninstall',
]);

const maxArgumentLength = 64 * 1024;

/**
 * Throws for arguments with which an agent would work as another account, or change the tool's account or configuration.
 * The messages are for the agent.
 */
export function assertLarkIdentityCommand(args: readonly string[]): void {
  if (args.some((arg) => arg.length > maxArgumentLength)) {
    throw new Error('Invalid lark-cli argv: expected strings without NUL, at most 64 KiB each.');
  }
  if (args.includes('--')) {
    throw new Error('Cannot safely pre-check lark-cli arguments containing a bare -- separator.');
  }
  let subcommand: string | undefined;
  for (let index = 0; index < args.length; index += 1) {
    const arg = args[index]!;
    const [option = ''] = arg.split('=', 1);
    if (credentialOptions.test(option)) {
      throw new Error(
        'Manage Feishu accounts through Settings > Connectors; command credential overrides are not allowed.',
      );
    }
    if (subcommand !== undefined) continue;
    if (!arg.startsWith('-')) subcommand = arg.toLowerCase();
    else if (valueOptions.has(arg)) index += 1;
    else if (!valueOptions.has(option) && !flags.has(arg)) {
      throw new Error('Unsupported Feishu global option.');
    }
  }
  if (subcommand !== undefined && managementCommands.has(subcommand)) {
    throw new Error('Manage Feishu authorization and configuration through Settings > Connectors.');
  }
}
