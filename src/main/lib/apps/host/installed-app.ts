import { readFile } from 'node:fs/promises';
import type { AppManifest } from '#shared/apps/manifest.ts';
import { AppStructureError, type LocalizedText } from '#shared/apps/structure.ts';
import type { AppToolCatalog } from '#shared/apps/tool-catalog.ts';
import { parseJson } from '#shared/json.ts';
import { resolveTrustedBundle } from '../packages/package-files.ts';
import { normalizeToolCatalog } from '../packages/manifest/tool-catalog.ts';
import type { OriginVerification } from '../packages/signatures/origin-verification.ts';

/** An installed application, as far as running it needs. */
export interface InstalledApp {
  readonly appId: string;
  /** Stays the same when the application is updated. */
  readonly installationId: string;
  /** Names the package operation that stored this version. */
  readonly operationId: string;
  readonly packageRoot: string;
  readonly archiveSha256?: string;
  readonly manifest: AppManifest;
  readonly managedSkills?: unknown;
  readonly installationSource?: { readonly provider: string };
  readonly isFromFile?: boolean;
  /** Who has signed the package, which decides what the application may do. */
  readonly originVerification?: OriginVerification;
}

export function isSameInstallation(
  a: Pick<InstalledApp, 'installationId' | 'operationId'> | undefined,
  b: Pick<InstalledApp, 'installationId' | 'operationId'> | undefined,
): boolean {
  return a?.installationId === b?.installationId && a?.operationId === b?.operationId;
}

/** What an application offers to the agent, to its views and to the host. */
export interface AppRuntimeDescription extends AppToolCatalog {
  readonly kind: 'nuvikwork.app-runtime/v1';
  readonly appDisplayName?: LocalizedText;
}

/** Reads the Tool Catalog of an installed application. */
export async function readAppToolCatalog({
  appId,
  packageRoot,
  manifest,
}: Pick<InstalledApp, 'appId' | 'packageRoot' | 'manifest'>): Promise<AppRuntimeDescription> {
  const { runtime, displayName } = manifest;
  if (!runtime.toolCatalog) {
    throw new AppStructureError(`NuvikWork App does not declare an App Tool Catalog: ${appId}`);
  }
  const file = await resolveTrustedBundle(packageRoot, runtime.toolCatalog, 'runtime.toolCatalog');
  const document = parseJson(await readFile(file, 'utf8'));
  return Object.freeze({
    ...normalizeToolCatalog(document, { id: appId, runtime }),
    kind: 'nuvikwork.app-runtime/v1',
    ...(displayName && { appDisplayName: displayName }),
  });
}
