import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { findPluginPackageRoot } from '../../plugins/package/package-root.ts';
import { readFileFromZip } from '../../skill-market/install/zip-files.ts';
import { parseSkillMd } from '../../skills/skill-document.ts';
import {
  createPackageRequest,
  type DownloadedPackage,
  type PackageRequest,
} from './package-download.ts';
import type { NamedItem } from './package-records.ts';

export interface EnterpriseSkillDetail {
  name: string;
  description: string;
  descriptionZh?: string;
  version?: string;
  /** The instructions for the agent. */
  markdown: string;
}

interface Deps {
  downloadZip: (request: PackageRequest) => Promise<DownloadedPackage>;
}

const unpackLimits = { maxEntries: 5000, maxBytes: 128 * 1024 * 1024 };

/** Reads packages that are not installed. */
export class PackagePreviews {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readSkill(item: NamedItem): Promise<EnterpriseSkillDetail> {
    return this.#withPackage(item, async (file) => {
      const text = await readFileFromZip(file, 'SKILL.md');
      if (text === null) throw new Error('SKILL.md not found in skill package');
      const { header, body } = parseSkillMd(text);
      return {
        name: header.name || item.name || item.id,
        description: header.description,
        descriptionZh: header.descriptionZh,
        version: item.version || header.version,
        markdown: body.trim(),
      };
    });
  }

  /** Unpacks the plugin for the time of the call. */
  readPlugin<Detail>(
    item: NamedItem,
    read: (directory: string) => Promise<Detail>,
  ): Promise<Detail> {
    return this.#withPackage(item, (file) =>
      withTemporaryDirectory('enterprise-preview-', async (directory) => {
        await unpackZip(file, directory, unpackLimits);
        return read((await findPluginPackageRoot(directory)).pluginRoot);
      }),
    );
  }

  #withPackage<Result>(item: NamedItem, use: (file: string) => Promise<Result>): Promise<Result> {
    return withTemporaryDirectory('enterprise-preview-', async (tempDir) => {
      const { file } = await this.#deps.downloadZip(createPackageRequest(item, tempDir));
      return use(file);
    });
  }
}
