import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type {
  IdentityExtensionKind,
  IdentityExtensionStore,
} from '../../identity-extensions/identity-extension-store.ts';
import { findPluginPackageRoot } from '../../plugins/package/package-root.ts';
import { writePluginEnterpriseMetadata } from '../../plugins/origin-metadata.ts';
import { validatePluginPackage } from '../../plugins/package/declared-content.ts';
import { repairSkillMd } from '../../skills/repair-skill-md.ts';
import { assertResourceTree } from '../../skills/resource-tree.ts';
import {
  parseSkillMdStrict,
  readNamedSkillMd,
  skillDocumentPath,
  updateSkillMd,
} from '../../skills/skill-document.ts';
import { findSingleSkillRoot } from '../sharing/skill-package-root.ts';
import { type PackageOrigin, toPluginOrigin, toSkillMarks } from './package-records.ts';

interface Deps {
  store: Pick<IdentityExtensionStore, 'packagePath' | 'publish'>;
  /** Runs the write into a directory of packages while no engine reads it. */
  withSourceWrite: <Result>(root: string, write: () => Promise<Result>) => Promise<Result>;
}

interface PackageTarget {
  scope: LocalIdentityScope;
  /** The folder to install into, or a function that chooses it by the package's own name. */
  folderName: string | ((name: string) => Promise<string>);
  origin: PackageOrigin;
  /** Throws if the installation may no longer go on. */
  assertCommit?: () => void;
  /** Completes the unpacked package before it is put in place. */
  prepareTarget?: (directory: string) => Promise<void>;
}

export interface InstalledPackage {
  /** The package's own name. */
  name: string;
  folderName: string;
}

const packageLimits = { maxEntries: 5000, maxBytes: 128 * 1024 * 1024 };

/**
 * Installs an organisation's packages for one identity. Everything is checked and completed before a package is put in
 * place, so a failure leaves the old version, or none.
 */
export class EnterprisePackages {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Installs a zipped skill. The user's switch is kept from an older version. */
  installSkill(archive: string | Buffer, target: PackageTarget): Promise<InstalledPackage> {
    return this.#install(archive, 'skills', target, async (directory) => {
      const root = await findSingleSkillRoot(directory);
      await repairSkillMd(root);
      const document = await readNamedSkillMd(skillDocumentPath(root), parseSkillMdStrict);
      if (!document) throw new CodedError('SKILL_PACKAGE_INVALID');
      const { name } = document.header;
      const folderName = await resolveFolderName(target, name);
      const installed = this.#deps.store.packagePath(target.scope, 'skills', folderName);
      const previous = await readNamedSkillMd(skillDocumentPath(installed)).catch(() => undefined);
      const disabled = previous?.header.disabled || undefined;
      await updateSkillMd(root, { ...toSkillMarks(target.origin), disabled });
      return { root, name, folderName };
    });
  }

  /** Installs a zipped plugin. Its switch and its connectors' settings are kept elsewhere. */
  installPlugin(archive: string | Buffer, target: PackageTarget): Promise<InstalledPackage> {
    return this.#install(archive, 'plugins', target, async (directory) => {
      const { pluginRoot: root } = await findPluginPackageRoot(directory);
      const { name } = await validatePluginPackage(root);
      await writePluginEnterpriseMetadata(root, toPluginOrigin(target.origin));
      return { root, name, folderName: await resolveFolderName(target, name) };
    });
  }

  #install(
    archive: string | Buffer,
    kind: IdentityExtensionKind,
    target: PackageTarget,
    complete: (directory: string) => Promise<InstalledPackage & { root: string }>,
  ): Promise<InstalledPackage> {
    const { store, withSourceWrite } = this.#deps;
    const { scope, assertCommit, prepareTarget } = target;
    return withTemporaryDirectory('enterprise-package-', async (directory) => {
      await unpackZip(archive, directory, packageLimits);
      const { root, name, folderName } = await complete(directory);
      await prepareTarget?.(root);
      await assertResourceTree(root);
      const destination = store.packagePath(scope, kind, folderName);
      await withSourceWrite(destination, async () => {
        assertLocalIdentityScope(scope);
        assertCommit?.();
        await store.publish(scope, kind, folderName, root);
      });
      return { name, folderName };
    });
  }
}

async function resolveFolderName({ folderName }: PackageTarget, name: string): Promise<string> {
  return typeof folderName === 'string' ? folderName : folderName(name);
}
