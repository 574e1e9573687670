import { lookup, resolve4 } from 'node:dns/promises';
import type { Dispatcher } from 'undici';
import Agent from 'undici/lib/dispatcher/agent.js';
import { getTrustedContext } from '#main/lib/network/tls-trust.ts';
import { readAddressMap } from '#main/lib/network/transport/address-map.ts';
import { createConnector } from '#main/lib/network/transport/connector.ts';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export type CardWriteResult =
  | { ok: true }
  | { ok: false; reason: 'network' | 'refused' | 'stopped'; cause?: unknown };

const retryDelaysMs = [300, 1000, 3000];
const writeAttempts = retryDelaysMs.length + 1;

/** Repeats `attempt` while it fails at the network. Other failures are returned immediately. */
export async function withConnectionRetry(
  label: string,
  logger: CategoryLogger,
  attempt: (attemptNumber: number) => Promise<CardWriteResult>,
  { wait = delay }: { wait?: (milliseconds: number) => Promise<void> } = {},
): Promise<CardWriteResult> {
  for (let number = 1; ; number++) {
    const result = await attempt(number);
    if (result.ok || result.reason !== 'network') return result;
    const cause = errorMessage(result.cause);
    const delayMs = retryDelaysMs[number - 1];
    if (number === writeAttempts || delayMs === undefined) {
      const { reason } = result;
      logger.error(`${label} failed at connection layer after retries`, {
        attempts: number,
        reason,
        cause,
      });
      return result;
    }
    logger.warn(`${label} transient connection failure, retrying with a fresh connection`, {
      attempt: number,
      delayMs,
      cause,
    });
    await wait(delayMs);
  }
}

/** Returns the address for a new connection. Asks for IPv4 first, because broken IPv6 routes are common. */
export async function resolveForFreshConnection(
  hostname: string,
  logger?: CategoryLogger,
): Promise<{ address: string; family: number }> {
  let cause = 'empty answer';
  try {
    const [address] = await resolve4(hostname);
    if (address) return { address, family: 4 };
  } catch (error) {
    cause = errorMessage(error);
  }
  logger?.warn('CardKit fresh dispatcher resolve4 unusable, falling back to system resolver', {
    cause,
  });
  return lookup(hostname);
}

/**
 * Opens a new connection for a single request. Close it afterwards. Returns undefined if the host cannot be resolved
 * here, because then only a proxy reaches it.
 */
export async function createFreshDispatcher(
  address: string,
  logger: CategoryLogger,
): Promise<Dispatcher | undefined> {
  const { hostname } = new URL(address);
  const target = await resolveForFreshConnection(hostname, logger).catch(() => undefined);
  if (!target) return undefined;
  const connect = createConnector({
    getTrustedContext,
    readAddressMap: () => readAddressMap(process.env),
    lookup: (_hostname, { all }, callback) => {
      if (all) callback(null, [target]);
      else callback(null, target.address, target.family);
    },
  });
  return new Agent({ pipelining: 0, connect });
}
