import type { GatewayConnectionLease } from '#main/lib/device-sync/gateway/gateway-connection.ts';
import { GatewayError } from '#main/lib/device-sync/gateway/gateway-error.ts';
import { CodedError } from '#shared/errors.ts';
import { SPACE_INTERACTION_ROUTE as SPACE_AGENT_INTERACTION_ROUTE } from '#shared/spaces/conversation.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';

const SPACE_AGENT_INTERACTION_TIMEOUT_MS = 20_000;

/** The answer of the route, whatever its status. */
export interface AgentInteractionResult {
  status: number;
  payload: Uint8Array;
}

interface Deps {
  readLease: () => GatewayConnectionLease | null;
  /** Throws unless the scope is that of the signed-in account. */
  assertScope: (scope: SpaceScope) => void;
}

/** Returns the function that sends a member's answer to an agent. It returns null if the gateway cannot be reached. */
export function createSpaceAgentInteractionService({ readLease, assertScope }: Deps) {
  return async function sendAgentInteraction(
    scope: SpaceScope,
    payload: Uint8Array,
    signal?: AbortSignal,
  ): Promise<AgentInteractionResult | null> {
    signal?.throwIfAborted();
    assertScope(scope);
    const lease = readLease();
    if (!lease || lease.client.unavailable || lease.client.getState() !== 'ready') return null;
    const { userId, orgId } = lease.connection;
    if (userId !== scope.userId || (orgId ?? '') !== scope.orgId) return null;

    const result = await callRoute(lease, payload, signal);
    signal?.throwIfAborted();
    assertScope(scope);
    const current = readLease();
    if (current?.client !== lease.client || current.identity !== lease.identity)
      throw new CodedError('SPACE_AGENT_INTERACTION_SESSION_CHANGED');
    return { status: result.status, payload: new Uint8Array(result.payload) };
  };
}

async function callRoute(
  { client }: GatewayConnectionLease,
  payload: Uint8Array,
  signal: AbortSignal | undefined,
): Promise<AgentInteractionResult> {
  const options = { timeoutMs: SPACE_AGENT_INTERACTION_TIMEOUT_MS, signal };
  try {
    return await client.call(SPACE_AGENT_INTERACTION_ROUTE, payload, options);
  } catch (error) {
    const isAnswer = error instanceof GatewayError && error.code === 'UPSTREAM';
    if (!isAnswer || error.upstreamStatus === undefined) throw error;
    return { status: error.upstreamStatus, payload: error.payload ?? new Uint8Array() };
  }
}
