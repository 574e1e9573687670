/** These names are shared by the dispatcher scripts, the shim and the gateway. */
export const CLI_CONNECTOR_BASH_TOOL_NAME = 'cli_connector_bash';
export const CLI_CONNECTOR_EXEC_TOOL_NAME = 'cli_connector_exec';
export const CLI_CONNECTOR_SHIM_ROUTE = 'cli-connector';
export const CLI_CONNECTOR_SPOOL_DIR_NAME = '.cli-spool';

/** The script through which every dispatcher reaches the gateway. */
export const shimName = 'cli-shim';
/** Holds the shim, and a dispatcher for each command that the host runs. Sandboxed commands can read it. */
export const commandDirectory = ['bin', 'commands'];
/** The name under which a sandboxed command reaches the gateway, and nothing else on this computer. */
export const relayHost = 'host-tools.internal';

/** The names of the low-code tool. */
export const lowCodeCommands = ['ruzidedid', 'felto'];

/** Names come from the market and end up in scripts and file names, so only plain ones are accepted. */
export function isPlainCommandName(name: string): boolean {
  return /^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(name);
}
