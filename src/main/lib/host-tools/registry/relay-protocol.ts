/** These names are shared by the dispatcher scripts, the shim and the gateway. */
export const CLI_CONNECTOR_BASH_TOOL_NAME = 'cli_connector_bash';
export const CLI_CONNECTOR_EXEC_TOOL_NAME = 'cli_connector_exec';
export const CLI_CONNECTOR_SHIM_ROUTE = 'cli-connector';
export const CLI_CONNECTOR_SPOOL_DIR_NAME = '.cli-spool';
export const CLI_CONNECTOR_SPOOL_CLEANUP_SUBCOMMAND = '__spool_cleanup';
export const CLI_CONNECTOR_SPOOL_EXEC_SUBCOMMAND = '__spool_exec';
export const CLI_CONNECTOR_STREAM_EXEC_SUBCOMMAND = '__stream_exec';
export const KIBUY_CLI_COMMAND = 'kibuy';

/** The results of these tools go back to a sandboxed command. */
export const HOST_CLI_RELAY_RESULT_TOOLS = [
  CLI_CONNECTOR_BASH_TOOL_NAME,
  CLI_CONNECTOR_EXEC_TOOL_NAME,
];

/** The built-in low-code tool has two names, and needs the caller's directory. */
export const lowCodeCommands = ['ruzidedid', 'felto'];
export const lowCodeDirectoryFlag = '--nk-openfelto-cwd';

/** Names come from the market and end up in scripts and file names, so only plain ones are accepted. */
export function isPlainCommandName(name: string): boolean {
  return /^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(name);
}
