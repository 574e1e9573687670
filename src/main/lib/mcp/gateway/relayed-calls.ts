import {
  isVzxCliRelaySpoolInvocation,
  resolveVzxCliSpoolCommand,
} from '#main/lib/host-tools/sandbox/cli-relay/invocations.ts';
import {
  CLI_CONNECTOR_BASH_TOOL_NAME,
  CLI_CONNECTOR_EXEC_TOOL_NAME,
} from '#main/lib/host-tools/registry/relay-protocol.ts';
import type { RelayCapability } from '#main/lib/host-tools/registry/relay-capability.ts';
import { redactProtectedSecrets } from '#main/lib/security/vault/vault.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { CapabilityContext } from './runtime-capabilities.ts';

type Input = Record<string, unknown>;

interface RelayedCall {
  name: string;
  input: Input;
}

/**
 * Returns the relay if the approval of its sandboxed command covers the call, and undefined if the call needs
 * its own. Throws `MCP_CAPABILITY_DENIED` for a call that the relay may not make.
 */
export function relayAuthorization(
  context: CapabilityContext,
  relay: RelayCapability,
  call: RelayedCall,
  isConfirmationGated: boolean,
): RelayCapability | undefined {
  const { executionEnv, sourceChatId, subChatId } = context.getVisibilityContext();
  const isOwn =
    executionEnv === 'vzx' &&
    relay.sourceChatId === sourceChatId &&
    relay.sessionId === subChatId &&
    (relay.identityContext ?? context.agent) === context.agent;
  if (relay.signal.aborted || !isOwn || !mayRelay(relay, call)) {
    throw new ConnectorError('MCP_CAPABILITY_DENIED');
  }
  return relay.identityContext && !isConfirmationGated ? relay : undefined;
}

/** Returns the call as the hooks and the user see it, and how an approved input becomes the tool's input. */
export function describeForReview(
  relay: RelayCapability,
  { name, input }: RelayedCall,
): RelayedCall & { toToolInput: (approved: Input) => Input } {
  const spooled = resolveVzxCliSpoolCommand(name, input, relay);
  // A running command holds its real secrets, which neither a card nor a hook may see.
  const shown = redactProtectedSecrets(spooled?.input ?? input);
  return {
    name: spooled?.toolName ?? name,
    input: shown,
    toToolInput: (approved) =>
      approved === shown ? input : (spooled?.mapUpdatedInput(approved) ?? approved),
  };
}

function mayRelay(relay: RelayCapability, { name, input }: RelayedCall): boolean {
  if (!relay.allowedToolNames.includes(name)) return false;
  if (name === CLI_CONNECTOR_EXEC_TOOL_NAME) {
    return relay.allowedCommands.some((command) => command === input.command);
  }
  if (name !== CLI_CONNECTOR_BASH_TOOL_NAME || isVzxCliRelaySpoolInvocation(input, relay))
    return true;
  return Array.isArray(input.argv) && relay.commonCliCommands?.includes(input.argv[1]) === true;
}
