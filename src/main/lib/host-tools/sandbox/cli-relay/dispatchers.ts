import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import { toShellPath } from '../../shell/shell-paths.ts';
import {
  CLI_CONNECTOR_EXEC_TOOL_NAME,
  CLI_CONNECTOR_SHIM_ROUTE,
  CLI_CONNECTOR_SPOOL_DIR_NAME,
  isPlainCommandName,
  KIBUY_CLI_COMMAND,
  lowCodeCommands,
  lowCodeDirectoryFlag,
} from '../../registry/relay-protocol.ts';

interface RouteDefinition {
  command: string;
  toolName: string;
  shimRoute: string;
  /** Passes the command's name as the shim's first argument. */
  prependCommand: boolean;
  builtinRuziDedid?: boolean;
}

/** Describes the command-line connectors, which write their own dispatchers. */
interface CliConnectors {
  listReady: () => { command: string; logicalCommand: string }[];
  canLaunchLowCodeCli: () => boolean;
  buildShellCliConnectorDispatcher: (dispatcher: {
    command: string;
    spoolDirectory: string;
    /** Shell lines that set `SHIM`, or exit. */
    shimSelection: string;
    finiteStdin: boolean;
  }) => string;
}

type Writer = Pick<CliConnectors, 'buildShellCliConnectorDispatcher'>;

const VZX_MANAGED_CLI_ROUTE_DEFINITIONS = [{ command: 'kpw', toolName: 'kpw_bash' }];

/** Returns the commands that a sandboxed shell hands to the host. The first route for a name wins. */
export function getVzxManagedCliRouteDefinitions(
  connectors: Omit<CliConnectors, keyof Writer>,
): RouteDefinition[] {
  const toRoute = (command: string): RouteDefinition => ({
    command,
    toolName: CLI_CONNECTOR_EXEC_TOOL_NAME,
    shimRoute: CLI_CONNECTOR_SHIM_ROUTE,
    prependCommand: true,
  });
  const lowCode = connectors.canLaunchLowCodeCli() ? lowCodeCommands : [];
  const routes = [
    ...VZX_MANAGED_CLI_ROUTE_DEFINITIONS.map((route) => ({
      ...route,
      shimRoute: route.command,
      prependCommand: false,
    })),
    ...connectors
      .listReady()
      .flatMap(({ command, logicalCommand }) => [command, logicalCommand].map(toRoute)),
    ...lowCode.map((command) => ({ ...toRoute(command), builtinRuziDedid: true })),
  ];
  return routes.filter(
    ({ command }, index) =>
      isPlainCommandName(command) &&
      routes.findIndex((route) => route.command === command) === index,
  );
}

export function buildDispatcherContent(
  route: RouteDefinition,
  shimPath: string,
  platform = process.platform,
): string {
  const { command, shimRoute, prependCommand, builtinRuziDedid } = route;
  [command, shimRoute].forEach(assertPlainName);
  const words = [
    quoteForBash(toShellPath(shimPath, platform)),
    ...(prependCommand ? [`"${command}"`] : []),
    ...(builtinRuziDedid
      ? [lowCodeDirectoryFlag, `"$(pwd ${platform === 'win32' ? '-W' : '-P'})"`]
      : []),
  ];
  return [
    '#!/bin/sh',
    `# ${command} VZX 分发器 - 仅经 cli-common-shim 回宿主执行`,
    `export NKWORK_SHIM_ROUTE="${shimRoute}"`,
    `exec ${words.join(' ')} "$@"\n`,
  ].join('\n');
}

export function buildPosixCliConnectorDispatcher(
  command: string,
  forVm: boolean,
  writer: Writer,
): string {
  assertPlainName(command);
  const base = forVm ? '$SCRIPT_DIR/..' : '$SCRIPT_DIR';
  const machine = forVm ? '$(uname -m)' : '$(uname -s)-$(uname -m)';
  const shims: Record<string, string> = forVm
    ? { x86_64: 'linux-amd64', aarch64: 'linux-arm64' }
    : {
        'Darwin-arm64': 'darwin-arm64',
        'Darwin-x86_64': 'darwin-amd64',
        'Linux-x86_64': 'linux-amd64',
        'Linux-aarch64': 'linux-arm64',
      };
  const refusal = `  *) echo "${command}: unsupported ${forVm ? 'VM arch' : 'platform'}: ${machine}" >&2; exit 1 ;;`;
  return writer.buildShellCliConnectorDispatcher({
    command,
    spoolDirectory: `${base}/${CLI_CONNECTOR_SPOOL_DIR_NAME}`,
    shimSelection: buildShimSelection(machine, base, shims, [refusal]),
    finiteStdin: !forVm && command === KIBUY_CLI_COMMAND,
  });
}

export function buildWindowsGitBashCliConnectorDispatcher(command: string, writer: Writer): string {
  assertPlainName(command);
  const shims = { 'ARM64-*|*-ARM64': 'windows-arm64.exe', '*': 'windows-amd64.exe' };
  return writer.buildShellCliConnectorDispatcher({
    command,
    spoolDirectory: `$SCRIPT_DIR/${CLI_CONNECTOR_SPOOL_DIR_NAME}`,
    shimSelection: buildShimSelection(
      '$PROCESSOR_ARCHITECTURE-$PROCESSOR_ARCHITEW6432',
      '$SCRIPT_DIR',
      shims,
    ),
    finiteStdin: command === KIBUY_CLI_COMMAND,
  });
}

function buildShimSelection(
  machine: string,
  base: string,
  shims: Record<string, string>,
  otherwise: string[] = [],
): string {
  const cases = Object.entries(shims).map(
    ([pattern, shim]) => `  ${pattern}) SHIM="${base}/ext/cli-common-shim-${shim}" ;;`,
  );
  return [`case "${machine}" in`, ...cases, ...otherwise, 'esac'].join('\n');
}

function assertPlainName(name: string): void {
  if (!isPlainCommandName(name)) throw new Error(`Invalid command name: ${JSON.stringify(name)}`);
}
