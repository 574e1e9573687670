import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { redactServerConfig } from '../servers/sanitize-error.ts';

/** Writes what is known about a connector, without its secrets, and returns the file's path. */
export async function exportIdentityConnectorDiagnostic(
  scope: LocalIdentityScope,
  { name, connectorId, source, enabled, configRevision, config }: ConnectorRecord,
  clients: readonly PoolClient[],
  directory: string,
): Promise<string> {
  const client = clients.find((known) => known.identityBinding?.connectorId === connectorId);
  const diagnostic = {
    exportedAt: new Date().toISOString(),
    name,
    source,
    enabled,
    configRevision,
    status: client?.status ?? 'not running',
    failure: client?.diagnosticFailure,
    tools: client?.tools.map((tool) => tool.name) ?? [],
    config: redactServerConfig(config),
  };
  await mkdir(directory, { recursive: true });
  assertLocalIdentityScope(scope);
  // The name may hold characters that no file name can.
  const file = path.join(directory, `mcp-${sha256Hex(connectorId).slice(0, 12)}-diagnostic.json`);
  await writeFileAtomic(file, `${JSON.stringify(diagnostic, null, 2)}\n`);
  assertLocalIdentityScope(scope);
  return file;
}
