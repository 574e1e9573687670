import { isDeepStrictEqual } from 'node:util';
import type { McpServerConfig, StoredServerConfig } from '#shared/mcp/server-config.ts';

const credentialWords = new Set([
  'auth',
  'authorization',
  'bearer',
  'cookie',
  'credential',
  'credentials',
  'key',
  'pass',
  'passphrase',
  'passwd',
  'password',
  'pat',
  'pwd',
  'secret',
  'token',
]);
const credentialEnding = /(?:apikey|accesskey|password|secret|token|credentials?)$/i;
const droppedOptions = /^(?:headers?|cookie)$/i;

/** Returns whether an option, variable or parameter of that name usually holds a secret. */
export function isMcpImportCredentialKey(name: string): boolean {
  const words = name.replaceAll(/([a-z\d])([A-Z])/g, '$1 $2').split(/[^A-Za-z\d]+/);
  return (
    credentialEnding.test(name) || words.some((word) => credentialWords.has(word.toLowerCase()))
  );
}

/** Returns the URL without a login, a fragment, and parameters that hold secrets. */
export function sanitizeMcpImportUrl(address: string): string {
  if (!URL.canParse(address)) return address;
  const url = new URL(address);
  url.username = '';
  url.password = '';
  url.hash = '';
  for (const name of Array.from(url.searchParams.keys())) {
    if (isMcpImportCredentialKey(name)) url.searchParams.delete(name);
  }
  return url.href;
}

/** Removes options that hold secrets, with their values, from a program's arguments. */
export function sanitizeMcpImportArgs(args: unknown): unknown {
  if (!Array.isArray(args)) return args;
  const items = args as unknown[];
  const kept: unknown[] = [];
  for (let index = 0; index < items.length; index++) {
    const item = items[index];
    if (typeof item !== 'string') {
      kept.push(item);
      continue;
    }
    const separator = item.indexOf('=');
    const hasValue = separator !== -1;
    const option = hasValue ? item.slice(0, separator) : item;
    const name = option.replace(/^-+/, '');
    if (/^https?:\/\//i.test(item)) kept.push(sanitizeMcpImportUrl(item));
    else if (isMcpImportCredentialKey(name) || droppedOptions.test(name)) {
      if (!hasValue && typeof items[index + 1] === 'string') index++;
    } else if (hasValue && /^urls?$/i.test(name)) {
      kept.push(`${option}=${sanitizeMcpImportUrl(item.slice(separator + 1))}`);
    } else kept.push(item);
  }
  return kept;
}

/** Returns the configuration without its secrets. */
export function stripImportedCredentials(config: McpServerConfig): McpServerConfig {
  if (config.url !== undefined) {
    const headers = withoutCredentials(config.headers);
    return { ...config, url: sanitizeMcpImportUrl(config.url), ...(headers && { headers }) };
  }
  const env = withoutCredentials(config.env);
  const args = sanitizeMcpImportArgs(config.args) as string[] | undefined;
  return { ...config, ...(args && { args }), ...(env && { env }) };
}

/** Returns whether `stored` is `imported` without its secrets, which an earlier import has removed. */
export function matchesLegacyStrippedMcpImport(
  stored: StoredServerConfig,
  imported: McpServerConfig,
): boolean {
  const stripped = toConnection(stripImportedCredentials(imported));
  return (
    isDeepStrictEqual(toConnection(stored), stripped) &&
    !isDeepStrictEqual(toConnection(imported), stripped)
  );
}

function withoutCredentials(values?: Record<string, string>): Record<string, string> | undefined {
  return (
    values &&
    Object.fromEntries(Object.entries(values).filter(([name]) => !isMcpImportCredentialKey(name)))
  );
}

/** Returns what decides which server is reached and how. Empty and absent values are the same. */
function toConnection({ type, command, args, env, url, headers }: StoredServerConfig): object {
  const transport = type ?? (url === undefined ? 'stdio' : undefined);
  return {
    transport,
    command,
    url: url === undefined ? undefined : new URL(url).href,
    args: args ?? [],
    env: env ?? {},
    headers: headers ?? {},
  };
}
