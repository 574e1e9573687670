import { readFile } from 'node:fs/promises';
import { t } from '#main/lib/desktop/language.ts';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { resolveInside } from '#platform/system/path-inside.ts';
import { decodeText } from '#shared/decode-text.ts';
import type { PluginFileTreeEntry, PluginProgram } from '#shared/plugins/plugin-records.ts';
import type { EnterpriseMarketItem } from '#shared/skills/enterprise-market.ts';
import { describePluginPrograms } from '../../plugin-market/plugin-programs.ts';
import { readPluginManifest } from '../../plugins/package/manifest.ts';
import { resolveSafePluginRelativePath } from '../../plugins/package/declared-paths.ts';
import { buildPluginFileTree } from '../../plugins/package/file-tree.ts';
import {
  type PackageSkillDetail,
  readPluginPackageSkillDetail,
} from '../../plugins/package/skill-detail.ts';
import { getEnterpriseServices } from '../enterprise.ts';
import { inspectPluginPackage, type PluginInspection } from '../submissions/plugin-package.ts';
import type { NamedItem } from './package-records.ts';

type Item = { item: EnterpriseMarketItem };

const previewLimit = 1024 * 1024;

/** Describes a plugin of the organisation's market that need not be installed. */
export function readMarketPlugin(
  item: NamedItem,
): Promise<
  PluginInspection & { fileTree: PluginFileTreeEntry[]; programs: PluginProgram[] } & Item
> {
  return getEnterpriseServices().installs.readPluginPreview(item, async (directory) => ({
    ...(await inspectPluginPackage(directory)),
    fileTree: await buildPluginFileTree(directory),
    programs: await describePluginPrograms(directory, await readPluginManifest(directory), t),
  }));
}

export function readMarketPluginFile(
  item: NamedItem,
  relativePath: string,
): Promise<{ content: string } & Item> {
  return getEnterpriseServices().installs.readPluginPreview(item, async (directory) => {
    resolveSafePluginRelativePath(directory, relativePath);
    const file = await resolveInside(directory, relativePath);
    return { content: await decodeText(await readBoundedFile(file, previewLimit)) };
  });
}

export function readMarketPluginSkill(
  item: NamedItem,
  skillFolderName: string,
): Promise<PackageSkillDetail & Item> {
  return getEnterpriseServices().installs.readPluginPreview(item, (directory) => {
    const readText = async (relativePath: string): Promise<string | undefined> => {
      const file = resolveSafePluginRelativePath(directory, relativePath);
      return readFile(file)
        .then(decodeText)
        .catch(() => undefined);
    };
    return readPluginPackageSkillDetail({ readText }, skillFolderName);
  });
}
