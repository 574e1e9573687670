import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { assertClaimPhysicalDirectory } from '#main/lib/system/claim-files/source-root.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import { assertSharedExtensionPackage } from './package/shared-package.ts';
import type { PluginDirectories } from './plugin-roots.ts';

interface Deps {
  directories: PluginDirectories;
  showInFolder: (directory: string) => Promise<void>;
}

/** Shows a plugin's folder in the file manager, unless it has been replaced or belongs to another identity. */
export async function revealPluginFolder(
  folderName: string,
  { directories, showInFolder }: Deps,
): Promise<void> {
  if (!validateFolderName(folderName)) throw new Error('Invalid plugin folder name');
  const scope = directories.captureScope();
  const { directory, source } = await directories.resolveUserPluginDir(folderName);
  const guard = async (): Promise<void> => {
    if (!scope) return;
    assertLocalIdentityScope(scope);
    assertClaimPhysicalDirectory(directory);
    if (source !== 'enterprise') {
      await assertSharedExtensionPackage(directory, 'plugins');
    } else if ((await directories.findExtension(scope, folderName)) !== directory) {
      throw new Error('Installed enterprise plugin directory changed');
    }
    assertLocalIdentityScope(scope);
  };
  await guard();
  await showInFolder(directory);
}
