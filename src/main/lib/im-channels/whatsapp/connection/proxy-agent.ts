import type { Agent } from 'node:http';
import { HttpsProxyAgent } from 'https-proxy-agent';
import { SocksProxyAgent } from 'socks-proxy-agent';
import { sanitizeLogUrl } from '#main/lib/logging/log-redaction.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ProxySetting } from '#shared/proxy-setting.ts';

export const WA_WEBSOCKET_URL = 'wss://web.whatsapp.com/ws/chat';

interface Deps {
  readProxySetting: () => ProxySetting;
  /** Returns how the system would reach an address, such as "PROXY host:8080; DIRECT". */
  resolveSystemProxy: (url: string) => Promise<string>;
  log: CategoryLogger;
}

const systemEntry = /^(PROXY|SOCKS5|SOCKS4|HTTPS)\s+(\S+)$/i;

/** Returns the agent that leads to WhatsApp through the user's proxy, or undefined for a direct connection. */
export async function resolveProxyAgent(deps: Deps): Promise<Agent | undefined> {
  const { log } = deps;
  const url = await chooseProxyUrl(deps);
  if (!url) {
    log.info('No proxy configured for WhatsApp, using direct connection');
    return undefined;
  }
  log.info('Using a proxy for WhatsApp', { url: sanitizeLogUrl(url) });
  return url.startsWith('socks') ? new SocksProxyAgent(url) : new HttpsProxyAgent(url);
}

export async function chooseProxyUrl({
  readProxySetting,
  resolveSystemProxy,
  log,
}: Deps): Promise<string | undefined> {
  const { mode = 'system', url } = readProxySetting();
  if (mode === 'manual') return url;
  if (mode !== 'system') return undefined;
  try {
    return parseSystemProxy(await resolveSystemProxy(WA_WEBSOCKET_URL));
  } catch (error) {
    const data = { error: errorMessage(error) };
    log.warn('Failed to resolve system proxy for WhatsApp', data);
    return undefined;
  }
}

function parseSystemProxy(answer: string): string | undefined {
  const [first = ''] = answer.split(';');
  const [, type, host] = systemEntry.exec(first.trim()) ?? [];
  if (!type || !host) return undefined;
  // The proxy resolves the name, because the local network may not know it.
  return type.toUpperCase().startsWith('SOCKS') ? `socks5h://${host}` : `http://${host}`;
}
