import { scanPluginSkills } from '../plugins/package/package-content.ts';
import { readPackageName, readPluginManifest } from '../plugins/package/manifest.ts';
import {
  createRuntimePluginId,
  createRuntimeSkillId,
  createRuntimeSkillName,
} from '../plugins/package/runtime-ids.ts';
import { readNamedSkillMd, skillDocumentPath } from '../skills/skill-document.ts';
import type { IdentityExtensionKind } from './identity-extension-store.ts';

/** Describes a skill or a plugin that engines load from an identity's extensions. */
export interface IdentityExtensionSource {
  id: string;
  kind: IdentityExtensionKind;
  /** The name of the package's folder. */
  folderName: string;
  /** The names by which messages may mention the skill. */
  publicNames: readonly string[];
  /** Engines know the skill by this name. */
  runtimeName: string;
  /** True for a plugin itself, which contributes its commands and no skill of its own. */
  isPackageOnly: boolean;
  /** The folder of the skill, or of the plugin for a package-only source. */
  directory: string;
  /** The folder of the plugin that holds the skill. Single skills have none. */
  packageDirectory?: string;
}

export async function readRuntimeSources(
  kind: IdentityExtensionKind,
  folderName: string,
  directory: string,
): Promise<IdentityExtensionSource[]> {
  try {
    return kind === 'skills'
      ? await readSkillSource(folderName, directory)
      : await readPluginSources(folderName, directory);
  } catch {
    return [];
  }
}

async function readSkillSource(
  folderName: string,
  directory: string,
): Promise<IdentityExtensionSource[]> {
  const document = await readNamedSkillMd(skillDocumentPath(directory));
  if (!document) return [];
  const id = `skill:enterprise:${encodeURIComponent(folderName)}`;
  const publicNames = [...new Set([document.header.name, folderName])];
  const runtimeName = document.header.name;
  return [
    { id, kind: 'skills', folderName, publicNames, runtimeName, isPackageOnly: false, directory },
  ];
}

async function readPluginSources(
  folderName: string,
  packageDirectory: string,
): Promise<IdentityExtensionSource[]> {
  const packageName = readPackageName(await readPluginManifest(packageDirectory));
  const plugin = { source: 'enterprise' as const, packageName, folderName };
  const pluginId = createRuntimePluginId(plugin);
  const common = { kind: 'plugins' as const, folderName, packageDirectory };
  const skills = await scanPluginSkills(packageDirectory);
  return [
    {
      ...common,
      id: pluginId,
      publicNames: [folderName],
      runtimeName: folderName,
      isPackageOnly: true,
      directory: packageDirectory,
    },
    ...skills.map((skill) => {
      const id = createRuntimeSkillId(pluginId, skill.folderName);
      return {
        ...common,
        id,
        publicNames: [`${folderName}:${skill.folderName}`],
        runtimeName: createRuntimeSkillName(id),
        isPackageOnly: false,
        directory: skill.directory,
      };
    }),
  ];
}
