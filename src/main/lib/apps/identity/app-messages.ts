import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';

/** A message from a view of a connector. */
export interface AppMessage {
  readonly serverName: string;
  readonly [field: string]: unknown;
}

interface Deps<Message extends AppMessage> {
  readonly findClient: (scope: LocalIdentityScope, serverName: string) => PoolClient | undefined;
  readonly handleAppMessage: (message: Message, caller: { pageId: number }) => Promise<unknown>;
}

export type DispatchResult =
  | { readonly handled: false }
  | { readonly handled: true; readonly result: unknown };

/**
 * Hands the message of a view to the application that owns the view. Leaves messages to other connectors alone. Throws
 * `IDENTITY_SCOPE_STALE` if the identity or the application changes before the answer.
 */
export async function dispatchIdentityNkappMessage<Message extends AppMessage>(
  message: Message,
  scope: LocalIdentityScope,
  pageId: number,
  { findClient, handleAppMessage }: Deps<Message>,
): Promise<DispatchResult> {
  assertLocalIdentityScope(scope);
  const client = findClient(scope, message.serverName);
  if (client?.runtimeOwner !== 'app-runtime') return { handled: false };
  const owner = client.appRuntimeIdentityScope;
  if (!owner || !isSameIdentityScope(owner, scope)) {
    throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  }
  const result = await runWithChatIdentityScope(scope, () => handleAppMessage(message, { pageId }));
  assertLocalIdentityScope(scope);
  if (findClient(scope, message.serverName) !== client) {
    throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  }
  return { handled: true, result };
}
