import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { PluginEnterpriseOrigin } from '#shared/plugins/plugin-records.ts';
import { toFolderName } from '#shared/skills/folder-name.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { findPluginPackageRoot } from './package/package-root.ts';
import { replaceDirectory } from '../skills/skill-directories.ts';
import { assertResourceTree } from '../skills/resource-tree.ts';
import type { InstallDiagnostics } from '../install-reports/install-operation.ts';
import { writePluginEnterpriseMetadata } from './origin-metadata.ts';
import { validatePluginPackage } from './package/declared-content.ts';
import { mergePluginMcpJsonWithUserConfig } from './package/merge-mcp-file.ts';
import { withPluginMutationLock } from './package/plugin-mutation-lock.ts';
import { assertSharedExtensionPackage } from './package/shared-package.ts';
import { pluginManagementDirectories } from './plugin-roots.ts';

/** The largest package that may be installed, unpacked. */
const packageLimits = { maxEntries: 5000, maxBytes: 128 * 1024 * 1024 };

export interface PlaceOptions {
  root: string;
  scope?: LocalIdentityScope;
  /** By default the name is that of the package's folder, or else of its manifest. */
  folderName?: string;
  /** Without it an installed plugin of the same name is an error. */
  replace?: boolean;
  enterpriseSource?: PluginEnterpriseOrigin;
  /** Returns the server entries that the user has changed. They replace those of the package. */
  readUserServers?: () => Promise<Readonly<Record<string, unknown>> | undefined>;
  /** Where the package comes from; one from the user's own files may need approval. */
  approvalSource: 'manual_config' | 'market' | 'enterprise';
  approvals: Pick<ClientApprovals, 'approvePackageDirectory'>;
  diagnostics?: InstallDiagnostics;
  /** Runs the write into the root while nobody reads it. */
  withSourceWrite: <Result>(root: string, write: () => Promise<Result>) => Promise<Result>;
}

/**
 * Installs a zipped plugin and returns its folder name. Everything is checked and completed before the plugin is put
 * in place, so a failure leaves the old version, or none.
 */
export function installPluginZip(archive: string | Buffer, options: PlaceOptions): Promise<string> {
  return withTemporaryDirectory('plugin-', async (directory) => {
    await unpackZip(archive, directory, packageLimits);
    const { pluginRoot } = await findPluginPackageRoot(directory);
    const nested = pluginRoot === directory ? undefined : path.basename(pluginRoot);
    return placePlugin(pluginRoot, { ...options, folderName: options.folderName ?? nested });
  });
}

/** Installs the plugin in `staged`, which it may change, and returns its folder name. */
export async function placePlugin(staged: string, options: PlaceOptions): Promise<string> {
  const { root, scope, enterpriseSource, readUserServers, approvalSource, approvals } = options;
  await rm(path.join(staged, '__MACOSX'), { recursive: true, force: true });
  await assertResourceTree(staged);
  const { name } = await validatePluginPackage(staged);
  const folderName = options.folderName ?? toFolderName(name);
  if (!validateFolderName(folderName) || folderName.startsWith('.')) {
    throw new Error('Invalid plugin folder name');
  }
  if (pluginManagementDirectories.includes(folderName)) {
    throw new Error('Invalid plugin folder name');
  }
  if (enterpriseSource) await writePluginEnterpriseMetadata(staged, enterpriseSource);
  // Such a plugin would be neither listed nor removable among the user's own.
  else await assertSharedExtensionPackage(staged, 'plugins');
  const userServers = await readUserServers?.();
  if (userServers) await mergePluginMcpJsonWithUserConfig(staged, userServers);
  const install = await approvals.approvePackageDirectory(
    'ExpertSuiteAdded',
    staged,
    approvalSource,
  );
  const destination = path.join(root, folderName);
  const place = async (source: string): Promise<void> => {
    const endWaiting = options.diagnostics?.startStage('source_write_wait');
    await options.withSourceWrite(root, async () => {
      endWaiting?.();
      await mkdir(root, { recursive: true, mode: 0o700 });
      if (scope) assertLocalIdentityScope(scope);
      await withPluginMutationLock(destination, async () => {
        if (!options.replace && existsSync(destination)) throw pluginExists(folderName);
        // The user may have changed a connector during the approval or the wait.
        const latest = await readUserServers?.();
        if (latest && !isDeepStrictEqual(latest, userServers)) {
          await mergePluginMcpJsonWithUserConfig(source, latest);
        }
        await replaceDirectory(source, destination);
      });
    });
  };
  if (!install) {
    await place(staged);
    return folderName;
  }
  // The approver may have changed the content, so only the approved copy is installed.
  const approved = `${staged}-approved`;
  try {
    await install(approved);
    await place(approved);
  } finally {
    await rm(approved, { recursive: true, force: true });
  }
  return folderName;
}

function pluginExists(folderName: string): CodedError {
  return new CodedError('PLUGIN_ALREADY_INSTALLED', {
    details: { kind: 'plugin', folderName },
  });
}
