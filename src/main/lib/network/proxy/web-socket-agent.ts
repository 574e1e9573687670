import type { Agent } from 'node:http';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { isProxyBypassed } from '../bypass-list.ts';
import { createHttpClientAgents } from './http-client-agents.ts';
import { getCurrentProxySnapshot } from './proxy-snapshot.ts';

/**
 * Returns the agent that leads a WebSocket to this address through the user's proxy, or undefined if it connects
 * directly. Ask again after `onEffectiveProxyChanged`.
 */
export function getWebSocketAgent(address: string): Agent | undefined {
  const snapshot = getCurrentProxySnapshot();
  const url = new URL(address);
  if (isLoopbackHost(url.hostname) || isProxyBypassed(url, snapshot.noProxy)) return undefined;
  return createHttpClientAgents(snapshot, createCategoryLogger('Proxy'))?.httpsAgent;
}
