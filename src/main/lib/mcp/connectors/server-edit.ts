import { CodedError } from '#shared/errors.ts';
import { isSameProgram } from '#shared/mcp/programs.ts';
import type { ServerConfigEdit, StoredServerConfig } from '#shared/mcp/server-config.ts';
import { pickHarmless } from './custom-config.ts';

/**
 * Applies an edit from a page. The omitted arguments of the same program, an omitted URL, null values and fields that
 * pages do not know keep their stored values. Credentials are never carried over to another server.
 */
export function editServerConfig(
  stored: StoredServerConfig,
  edit: ServerConfigEdit,
): StoredServerConfig {
  const harmless = pickHarmless(stored);
  if (edit.command !== undefined) {
    const before = stored.url === undefined ? stored : undefined;
    // They can hold passwords, which another program gets only if the user says so.
    const keepsArguments = edit.args === null || isSameProgram(edit.command, before?.command);
    const args = edit.args ?? (keepsArguments ? before?.args : undefined);
    const rest = before?.command === edit.command ? withoutSetupType(before) : harmless;
    return { ...rest, ...edit, args, env: fillKept(edit.env, before?.env) };
  }
  const before = stored.url === undefined ? undefined : stored;
  const url = edit.url ?? before?.url;
  if (url === undefined) throw new CodedError('CONNECTOR_ADDRESS_MISSING');
  const isSameServer =
    before?.url !== undefined && new URL(before.url).origin === new URL(url).origin;
  const headers = fillKept(edit.headers, isSameServer ? before.headers : undefined);
  const rest = isSameServer ? withoutSetupType(before) : harmless;
  return { ...rest, ...edit, url, headers, authType: edit.authType ?? before?.authType };
}

/** An edit completes a guided setup, so its marker is dropped. */
function withoutSetupType(config: StoredServerConfig): object {
  return config.type === 'guided-setup' ? { ...config, type: undefined } : config;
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
