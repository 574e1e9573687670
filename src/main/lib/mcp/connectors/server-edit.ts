import { CodedError } from '#shared/errors.ts';
import type { ServerConfigEdit, StoredServerConfig } from '#shared/mcp/server-config.ts';
import { pickHarmless } from './custom-config.ts';

/**
 * The stored configuration after an edit. Arguments and the address stay when the edit has none, and so do
 * values that it only names and fields that pages do not know. What was made for one server, such as its
 * headers, goes to no other.
 */
export function editServerConfig(
  stored: StoredServerConfig,
  edit: ServerConfigEdit,
): StoredServerConfig {
  const harmless = pickHarmless(stored);
  if (edit.command !== undefined) {
    const before = stored.url === undefined ? stored : undefined;
    const args = edit.args ?? before?.args;
    return { ...harmless, ...edit, args, env: fillKept(edit.env, before?.env) };
  }
  const before = stored.url === undefined ? undefined : stored;
  const url = edit.url ?? before?.url;
  if (url === undefined) throw new CodedError('CONNECTOR_ADDRESS_MISSING');
  const isSameServer = before !== undefined && new URL(before.url).origin === new URL(url).origin;
  const headers = fillKept(edit.headers, isSameServer ? before.headers : undefined);
  const rest: object = isSameServer ? before : harmless;
  return { ...rest, ...edit, url, headers, authType: edit.authType ?? before?.authType };
}

function fillKept(
  edited: Record<string, string | null> = {},
  stored: Record<string, string> = {},
): Record<string, string> {
  return Object.fromEntries(
    Object.entries(edited)
      .map(([name, value]) => [name, value ?? stored[name]] as const)
      .filter((entry): entry is [string, string] => entry[1] !== undefined),
  );
}
