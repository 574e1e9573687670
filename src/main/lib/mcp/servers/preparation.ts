import { untilAborted } from '#shared/async/abort.ts';
import { CodedError } from '#shared/errors.ts';
import { canUseConnector, type ConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import {
  isAwaitingAuthorization,
  type PoolClient,
  type PreparationFailure,
} from './pool-client.ts';

interface Deps {
  lifecycleGeneration: () => number;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
}

/** A preparation stays valid while the pool's lifecycle generation is unchanged and its lease has not aborted. */
export interface PreparationTicket {
  generation: number;
  lease?: AbortSignal;
}

/** Reports that a connector cannot be used for the current operation. */
export class McpConnectorPreparationError extends CodedError implements PreparationFailure {
  declare readonly code: PreparationFailure['code'];
  readonly stage: PreparationFailure['stage'];

  constructor({ stage, code }: PreparationFailure) {
    super(code, { message: `Failed to prepare the connector at stage "${stage}": ${code}` });
    this.stage = stage;
  }
}

const unavailable: PreparationFailure = { stage: 'resolve', code: 'unavailable' };

/** Returns the error that explains, from the client's state, why it is not ready. */
export function createConnectorPreparationError(
  client: PoolClient | undefined,
  stage: PreparationFailure['stage'] = 'connect',
): McpConnectorPreparationError {
  const recorded = client?.preparationFailure;
  if (client && isAwaitingAuthorization(client)) {
    return new McpConnectorPreparationError({
      stage: recorded?.stage ?? stage,
      code: 'needs_auth',
    });
  }
  if (client?.status === 'needs-setup') return new McpConnectorPreparationError(unavailable);
  const code = stage === 'discover' ? 'tool_discovery_failed' : 'connection_failed';
  return new McpConnectorPreparationError(recorded ?? { stage, code });
}

/** Settles with `operation`, or rejects with the reason of the first signal that aborts. */
export function waitForLeaseOperation<Result>(
  operation: Promise<Result>,
  ...signals: (AbortSignal | undefined)[]
): Promise<Result> {
  const signal = AbortSignal.any(signals.filter((each) => each !== undefined));
  return untilAborted(operation, signal).catch((reason: unknown) => {
    throw reason ?? new DOMException('Connection lease aborted', 'AbortError');
  });
}

/** The checks that run before the host prepares a connector's tools. */
export class ConnectorPreparation {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  assertConnectorPreparationActive({ generation, lease }: PreparationTicket): void {
    lease?.throwIfAborted();
    if (generation === this.#deps.lifecycleGeneration()) return;
    throw new McpConnectorPreparationError(unavailable);
  }

  /** Throws unless the client is a public connector that is enabled, allowed and authorised. */
  assertHostConnectorAvailable(client: PoolClient | undefined, ticket: PreparationTicket): void {
    this.assertConnectorPreparationActive(ticket);
    if (!client) return;
    const { name, source, status, originalConfig: config, runtimePolicy: policy } = client;
    const isAvailable =
      !(client.runtimeOwner || client.vadavorId || policy?.configurationOwner) &&
      policy?.toolExposure !== 'scoped' &&
      policy?.isAvailable?.() !== false &&
      config?.enabled !== false &&
      status !== 'needs-setup' &&
      canUseConnector(this.#deps.accessPolicy(), { source, name, config });
    if (!isAvailable) throw new McpConnectorPreparationError(unavailable);
    if (isAwaitingAuthorization(client)) throw createConnectorPreparationError(client);
  }

  /** Runs `read` within the lease. Any other failure becomes the client's preparation error. */
  async readConnectorToolDirectory<Directory>(
    client: PoolClient,
    read: () => Promise<Directory>,
    ticket: PreparationTicket,
  ): Promise<Directory> {
    this.assertConnectorPreparationActive(ticket);
    let directory: Directory;
    try {
      directory = await waitForLeaseOperation(read(), ticket.lease);
    } catch (error) {
      this.assertConnectorPreparationActive(ticket);
      if (error instanceof McpConnectorPreparationError) throw error;
      throw createConnectorPreparationError(client, 'discover');
    }
    this.assertConnectorPreparationActive(ticket);
    return directory;
  }
}
