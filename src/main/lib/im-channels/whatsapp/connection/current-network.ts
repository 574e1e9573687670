import type { Agent } from 'node:http';
import { readProxySetting } from '#main/lib/data/settings/proxy-choice.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getSystemProxyResolver } from '#main/lib/network/proxy/system-proxy-resolver.ts';
import { resolveProxyAgent } from './proxy-agent.ts';

/** Returns the agent that leads to WhatsApp through the user's proxy of the moment. */
export function resolveCurrentProxyAgent(): Promise<Agent | undefined> {
  return resolveProxyAgent({
    readProxySetting: () => readProxySetting(getShell().secrets),
    resolveSystemProxy: getSystemProxyResolver().resolveProxy,
    log: createCategoryLogger('Channel:whatsapp'),
  });
}
