import * as z from 'zod';
import { isUtf8 } from 'node:buffer';
import { t } from '#main/lib/desktop/language.ts';
import type { RelayCapability } from '#main/lib/host-tools/registry/relay-capability.ts';
import { redactProtectedSecrets } from '#main/lib/security/vault/vault.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { CapabilityContext } from './runtime-capabilities.ts';

type Input = Record<string, unknown>;

interface RelayedCall {
  name: string;
  input: Input;
}

interface ReviewedCall {
  input: Input;
  toToolInput: (approved: Input) => Input;
}

const wordsSchema = z.array(z.string());

/** Throws `MCP_CAPABILITY_DENIED` unless the relay belongs to this engine session and still holds. */
export function assertCurrentRelay(context: CapabilityContext, relay: RelayCapability): void {
  const { executionEnv, sourceChatId, subChatId } = context.getVisibilityContext();
  const isOwn =
    executionEnv === relay.executionEnv &&
    relay.sourceChatId === sourceChatId &&
    relay.sessionId === subChatId &&
    (relay.identityContext ?? context.agent) === context.agent;
  if (relay.signal.aborted || !isOwn) throw new ConnectorError('MCP_CAPABILITY_DENIED');
}

/**
 * Returns the call as the hooks and the user see it, and how an approved input becomes the tool's input. Throws
 * `MCP_CAPABILITY_DENIED` for a call that the relay may not make.
 */
export function describeForReview(
  { routes, input: piped, agentCommand = '' }: RelayCapability,
  { name, input }: RelayedCall,
): ReviewedCall {
  const words = wordsSchema.safeParse(input.argv).data ?? [];
  const route = routes.get(words[0] ?? '');
  if (route?.toolName !== name) throw new ConnectorError('MCP_CAPABILITY_DENIED');
  const start = route.isShared ? words.slice(0, 1) : [];
  const [command = '', ...args] = words.slice(start.length);
  // A running command holds its real secrets, which neither a card nor a hook may see.
  const shown = redactProtectedSecrets({
    command,
    args,
    ...(piped && { input: describePiped(piped, agentCommand) }),
  });
  return {
    input: shown,
    toToolInput: (approved) =>
      approved === shown
        ? { argv: words }
        : {
            argv: [
              ...start,
              approved.command,
              ...(wordsSchema.safeParse(approved.args).data ?? []),
            ],
          },
  };
}

/** What a tool reads can be the message that it sends. Where other data comes from, only the shell's command says. */
function describePiped(piped: Buffer, command: string): string {
  if (isUtf8(piped) && !piped.includes(0)) return piped.toString();
  const bytes = t('permissions.bytes', { count: piped.length });
  return command ? t('permissions.piped', { bytes, command }) : bytes;
}
