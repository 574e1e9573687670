import { errorMessage } from '#shared/errors.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import {
  isKibuyMcpConnector,
  KIBUY_MCP_SERVER_NAME,
} from '../gateway-providers/kibuy/connector.ts';
import { sanitizeKibuyMcpError } from '../gateway-providers/kibuy/errors.ts';

const placeholder = '[redacted]';
/** Shorter values, such as "true" or "1", are settings that also occur in ordinary text. */
const minSecretLength = 6;

/** Removes credentials and queries from every URL in `text`, and the secret values of `config` wherever they occur. */
export function sanitizeConnectorText(text: string, config: StoredServerConfig): string {
  if (isKibuyMcpConnector(KIBUY_MCP_SERVER_NAME, config)) {
    return sanitizeKibuyMcpError(new Error(text)).message;
  }
  const withoutUrlSecrets = text
    .replaceAll(/(:\/\/)[^\s/?#]*@/g, '$1')
    // The text comes from a server. One pattern for all of this would take hours for some texts.
    .replaceAll(/:\/\/[^\s"']*/g, (address) => address.split(/[?#]/, 1)[0]!);
  return listSecrets(config).reduce(
    (result, secret) => result.replaceAll(secret, placeholder),
    withoutUrlSecrets,
  );
}

/** Returns `error`, or a copy without secrets if its message or its cause's message holds any. */
export function sanitizeError(error: unknown, config: StoredServerConfig): unknown {
  if (isKibuyMcpConnector(KIBUY_MCP_SERVER_NAME, config)) return sanitizeKibuyMcpError(error);
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : undefined;
  const message = [error, ...(cause ? [cause] : [])].map(errorMessage).join(': ');
  const sanitized = sanitizeConnectorText(message, config);
  return sanitized === message ? error : new Error(sanitized);
}

/** Returns a copy of `config` that may be shown to somebody else. */
export function redactServerConfig(config: StoredServerConfig): StoredServerConfig {
  const hideValues = (values?: Record<string, string>) =>
    values && Object.fromEntries(Object.keys(values).map((name) => [name, placeholder]));
  const { type, timeout } = config;
  if (config.url !== undefined) {
    const { origin, pathname } = new URL(config.url);
    return {
      type,
      timeout,
      url: origin + pathname,
      headers: hideValues(config.headers),
    };
  }
  const args = config.args?.map((argument, index, all) => {
    if (secretOption.test(all[index - 1] ?? '') && !all[index - 1]?.includes('='))
      return placeholder;
    if (secretOption.test(argument)) return argument.replace(/=.*/s, `=${placeholder}`);
    return sanitizeConnectorText(argument, config);
  });
  return {
    type,
    timeout,
    command: config.command,
    args,
    env: hideValues(config.env),
  };
}

const secretOption = /^--?[\w-]*(?:key|token|secret|password)(?:=|$)/i;

function listSecrets(config: StoredServerConfig): string[] {
  const values = Object.values((config.url === undefined ? config.env : config.headers) ?? {});
  values.push(...Object.values(config._parameters ?? {}));
  if (config.url !== undefined) {
    // A server may quote a token without the "Bearer" in front of it.
    values.push(...values.map((text) => text.split(' ').at(-1)!));
    // A value that the user has filled in can make the address invalid.
    const url = URL.parse(config.url);
    if (url) values.push(url.password, ...url.searchParams.values());
  }
  return values
    .filter(({ length }) => length >= minSecretLength)
    .sort((a, b) => b.length - a.length);
}
