import path from 'node:path';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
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

async function readPackage(file: string): Promise<Buffer> {
  try {
    return await readBoundedFile(file, maxPackageBytes);
  } catch (error) {
    throw new ConnectorServiceError('API_KEY_ZIP_INVALID', undefined, error);
  }
}
