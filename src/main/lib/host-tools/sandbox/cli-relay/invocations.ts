import * as z from 'zod';
import {
  CLI_CONNECTOR_BASH_TOOL_NAME,
  CLI_CONNECTOR_EXEC_TOOL_NAME,
  CLI_CONNECTOR_SHIM_ROUTE,
  CLI_CONNECTOR_SPOOL_CLEANUP_SUBCOMMAND,
  CLI_CONNECTOR_SPOOL_EXEC_SUBCOMMAND,
  CLI_CONNECTOR_STREAM_EXEC_SUBCOMMAND,
  lowCodeCommands,
  lowCodeDirectoryFlag,
} from '../../registry/relay-protocol.ts';
import type { RelayCapability } from '../../registry/relay-capability.ts';

type Input = Record<string, unknown>;

interface Invocation {
  toolName: string;
  input: Input;
}

const wordsSchema = z.array(z.string());

export function isVzxCliRelaySpoolInvocation(input: Input, { spool }: RelayCapability): boolean {
  const [subcommand, command, ...args] = readRoutedWords(input);
  if (!spool || command === undefined) return false;
  if (subcommand === CLI_CONNECTOR_SPOOL_CLEANUP_SUBCOMMAND) return args.length === 0;
  const isExecution =
    subcommand === CLI_CONNECTOR_SPOOL_EXEC_SUBCOMMAND ||
    subcommand === CLI_CONNECTOR_STREAM_EXEC_SUBCOMMAND;
  return isExecution && spool.commands.includes(command);
}

/** Returns the form in which a spooled command is reviewed, and how a reviewed input becomes the call again. */
export function resolveVzxCliSpoolCommand(
  toolName: string,
  input: Input,
  capability: RelayCapability,
): (Invocation & { mapUpdatedInput: (reviewed: Input) => Input }) | undefined {
  if (toolName !== CLI_CONNECTOR_BASH_TOOL_NAME || !isVzxCliRelaySpoolInvocation(input, capability))
    return undefined;
  const [subcommand, command, ...args] = readRoutedWords(input);
  if (subcommand === CLI_CONNECTOR_SPOOL_CLEANUP_SUBCOMMAND) return undefined;
  return {
    toolName: CLI_CONNECTOR_EXEC_TOOL_NAME,
    input: { command, args },
    mapUpdatedInput: (reviewed) => {
      const words = wordsSchema.safeParse(reviewed.args).data;
      return {
        argv: words ? [CLI_CONNECTOR_SHIM_ROUTE, subcommand, reviewed.command, ...words] : [],
      };
    },
  };
}

/** Turns the shim's call of an allowed command into a call of the tool that runs it. */
export function normalizeVzxCliRelayInvocation(
  toolName: string,
  input: Input,
  capability?: RelayCapability,
): Invocation {
  if (capability?.executionEnv !== 'vzx' || toolName !== CLI_CONNECTOR_BASH_TOOL_NAME)
    return { toolName, input };
  if (isVzxCliRelaySpoolInvocation(input, capability))
    return { toolName, input: { argv: input.argv } };
  const [command = '', ...args] = readRoutedWords(input);
  const isAllowed =
    capability.allowedToolNames.includes(CLI_CONNECTOR_EXEC_TOOL_NAME) &&
    capability.allowedCommands.includes(command);
  if (!isAllowed) return { toolName, input };
  const hasDirectory = lowCodeCommands.includes(command) && args[0] === lowCodeDirectoryFlag;
  return {
    toolName: CLI_CONNECTOR_EXEC_TOOL_NAME,
    input: hasDirectory ? { command, cwd: args[1] ?? '', args: args.slice(2) } : { command, args },
  };
}

/** Returns the words after the connector route, or none for any other call. */
function readRoutedWords({ argv }: Input): string[] {
  const [route, ...words] = wordsSchema.safeParse(argv).data ?? [];
  return route === CLI_CONNECTOR_SHIM_ROUTE ? words : [];
}
