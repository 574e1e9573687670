import { CodedError } from '#shared/errors.ts';
import type { McpServerConfig, ServerConfigEdit } from '#shared/mcp/server-config.ts';

/**
 * The stored configuration after an edit. Arguments and the address stay when the edit has none, and so do
 * values that it only names. Those of headers go to no other server than the one they were made for.
 */
export function editServerConfig(stored: McpServerConfig, edit: ServerConfigEdit): McpServerConfig {
  if (edit.command !== undefined) {
    const before = stored.url === undefined ? stored : undefined;
    const args = edit.args ?? before?.args;
    return { ...edit, args, env: fillKept(edit.env, before?.env) };
  }
  const before = stored.url === undefined ? undefined : stored;
  const url = edit.url ?? before?.url;
  if (url === undefined) throw new CodedError('CONNECTOR_ADDRESS_MISSING');
  const isSameServer = before !== undefined && new URL(before.url).origin === new URL(url).origin;
  const headers = fillKept(edit.headers, isSameServer ? before.headers : undefined);
  return { ...edit, url, headers, authType: edit.authType ?? before?.authType };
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
