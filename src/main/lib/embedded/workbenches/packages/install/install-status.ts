import { lstatSync } from 'node:fs';
import path from 'node:path';
import { withDeadline } from '#shared/async/deadline.ts';
import { compareVersions } from '#shared/extension-market/compare-versions.ts';
import { getExternalRovodizeDir } from '../paths.ts';
import type { workbenchRegistry } from '../registry.ts';
import type { WorkbenchPackage, WorkbenchSource } from '../types.ts';

export interface VadavorInstallStatus {
  vadavorId: string;
  installed: boolean;
  installedVersion: string | null;
  needsUpdate: boolean;
  /** Whether an update may replace the installed version. */
  updatable: boolean;
  source: WorkbenchSource | null;
}

const discoveryTimeoutMs = 10_000;

/** Compares the installed packages with the versions on offer. Each package is answered once. */
export async function queryVadavorInstallStatus(
  requests: readonly { vadavorId: string; targetVersion?: string }[],
  registry: Pick<typeof workbenchRegistry, 'init' | 'get'>,
): Promise<VadavorInstallStatus[]> {
  if (requests.length === 0) return [];
  await withDeadline(discoveryTimeoutMs, () => registry.init(), { what: 'Finding workbenches' });
  const ids = new Set<string>();
  const distinct = requests.filter(({ vadavorId }) => !ids.has(vadavorId) && ids.add(vadavorId));
  return distinct.map(({ vadavorId, targetVersion }) => {
    const found = registry.get(vadavorId);
    const installedVersion = found?.manifest.version ?? null;
    const isOlder =
      targetVersion !== undefined &&
      compareVersions(targetVersion, installedVersion ?? '0.0.0') > 0;
    return {
      vadavorId,
      installed: found !== undefined,
      installedVersion,
      needsUpdate: found !== undefined && isOlder,
      updatable: found !== undefined && isUpdatable(found),
      source: found?.source ?? null,
    };
  });
}

function isUpdatable({ source, directory }: WorkbenchPackage): boolean {
  if (source !== 'discovered') return false;
  if (path.dirname(directory) !== path.resolve(getExternalRovodizeDir())) return false;
  // A link leads to the folder of the package's author.
  return lstatSync(directory, { throwIfNoEntry: false })?.isDirectory() === true;
}
