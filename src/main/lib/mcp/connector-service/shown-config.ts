import type { ShownServerConfig } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';

/** Returns the part of a configuration that pages may see. It holds no secret value. */
export function toShownConfig(config: StoredServerConfig): ShownServerConfig {
  const { timeout } = config;
  if (config.url === undefined) {
    const { command, args = [], env = {} } = config;
    const secretNames = Object.keys(env);
    return { type: 'stdio', command, hasArguments: args.length > 0, timeout, secretNames };
  }
  return {
    type: config.type === 'sse' ? 'sse' : 'http',
    url: toPlainUrl(config.url),
    timeout,
    oauthClientId: config.oauthClientId,
    secretNames: Object.keys(config.headers ?? {}),
  };
}

/** Returns the normalised URL, or undefined if it has a part that can hold a secret. */
export function toPlainUrl(address: string): string | undefined {
  const { username, password, search, hash, href } = new URL(address);
  return username || password || search || hash ? undefined : href;
}
