import { open } from 'node:fs/promises';
import path from 'node:path';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { Dialogs } from '#platform/shell/api.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ApiKeyConnectors, ApiKeyPackage } from './api-key-connectors.ts';
import { ConnectorServiceError } from './service-error.ts';

const maxPackageBytes = 50 * 1024 * 1024;

interface Deps {
  dialogs: Pick<Dialogs, 'open'>;
  workflow: Pick<ApiKeyConnectors, 'select'>;
}

/** Lets the user choose the package of a connector with an API key. Returns null if they cancel. */
export async function selectApiKeyConnectorPackage(
  scope: LocalIdentityScope,
  options: { replaceName?: string },
  { dialogs, workflow }: Deps,
): Promise<(ApiKeyPackage & { fileName: string }) | null> {
  assertLocalIdentityScope(scope);
  const filters = [{ name: 'ZIP', extensions: ['zip'] }];
  const [file] = await dialogs.open(null, { kind: 'file', filters });
  assertLocalIdentityScope(scope);
  if (file === undefined) return null;
  const bytes = await readPackage(file);
  assertLocalIdentityScope(scope);
  const selected = await workflow.select(scope, bytes, options);
  return { ...selected, fileName: path.basename(file) };
}

/** Reads a regular file of at most 50 MiB. Throws if its size changes meanwhile. */
async function readPackage(file: string): Promise<Buffer> {
  const handle = await open(file, 'r');
  try {
    const facts = await handle.stat();
    if (!facts.isFile() || facts.size > maxPackageBytes) {
      throw new ConnectorServiceError('API_KEY_ZIP_INVALID');
    }
    // One byte more than expected shows that the file has grown.
    const buffer = Buffer.alloc(facts.size + 1);
    let length = 0;
    while (length < buffer.length) {
      const { bytesRead } = await handle.read(buffer, length, buffer.length - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    if (length !== facts.size) throw new ConnectorServiceError('API_KEY_ZIP_INVALID');
    return buffer.subarray(0, length);
  } finally {
    await handle.close();
  }
}
