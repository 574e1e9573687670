import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import type {
  FeaturedMarketIds,
  RemotePluginPreview,
} from '#shared/extension-market/plugin-records.ts';
import type { PluginFileTreeEntry } from '#shared/plugins/plugin-records.ts';
import { readPluginConnectors } from '../plugins/package/connectors.ts';
import { buildPluginFileTree } from '../plugins/package/file-tree.ts';
import { readPluginManifest } from '../plugins/package/manifest.ts';
import { scanPluginCommands, scanPluginSkills } from '../plugins/package/package-content.ts';
import type { MarketContext } from '../skill-hub/hub-market-reader.ts';
import type { CloudPlugin } from './cloud-plugin.ts';
import { describePluginPrograms } from './plugin-programs.ts';
import type { PluginMarketServiceImpl } from './plugin-market-service.ts';
import type { RemotePluginPackages } from './remote-packages.ts';

interface Deps {
  market: Pick<PluginMarketServiceImpl, 'getDetail'>;
  packages: Pick<RemotePluginPackages, 'unpack'>;
  captureIndustry: (code: string) => MarketContext & { cacheKey: string };
}

type Industry = ReturnType<Deps['captureIndustry']>;

const maxFiles = 100;
const maxFileBytes = 256 * 1024;

/** Shows what is in market plugins before they are installed. */
export class RemoteMarketPreviews {
  readonly #deps: Deps;
  readonly #tasks = new Map<string, Promise<RemotePluginPreview>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getRemoteMarketPreview({
    pluginId,
    industryCode,
    featuredMarketIds,
  }: {
    pluginId: string;
    industryCode?: string;
    featuredMarketIds?: FeaturedMarketIds;
  }): Promise<RemotePluginPreview> {
    const industry = industryCode ? this.#deps.captureIndustry(industryCode) : undefined;
    const plugin = await this.#deps.market.getDetail(pluginId, industry, featuredMarketIds);
    industry?.assertCurrent();
    return this.ensureRemoteMarketPreview(plugin, industry);
  }

  /** Reads each version of a package once. */
  ensureRemoteMarketPreview(
    plugin: CloudPlugin,
    industry?: Industry,
  ): Promise<RemotePluginPreview> {
    const { marketPluginId, fileHash, version, contentUpdatedAt } = plugin;
    const ownKey = `${marketPluginId}:${fileHash ?? version ?? contentUpdatedAt ?? 'latest'}`;
    const key = industry ? JSON.stringify([industry.cacheKey, ownKey]) : ownKey;
    const known = this.#tasks.get(key);
    if (known) return known;
    const task = this.parseRemoteMarketPreview(plugin, industry);
    this.#tasks.set(key, task);
    const forget = (): void => void this.#tasks.delete(key);
    task.then(() => industry && forget(), forget);
    return task;
  }

  parseRemoteMarketPreview(plugin: CloudPlugin, industry?: Industry): Promise<RemotePluginPreview> {
    return withTemporaryDirectory('plugin-preview-', async (directory) => {
      const root = await this.#deps.packages.unpack(plugin, directory);
      industry?.assertCurrent();
      const manifest = await readPluginManifest(root);
      const [skills, commands, connectors, programs, fileTree] = await Promise.all([
        scanPluginSkills(root),
        scanPluginCommands(root),
        readPluginConnectors(root, manifest),
        describePluginPrograms(root, manifest, t),
        buildPluginFileTree(root),
      ]);
      const files = await readPreviewFiles(root, fileTree);
      return {
        pluginId: plugin.marketPluginId,
        folderName: plugin.folderName,
        readme: files['README.md'] ?? null,
        readmeEn: files['README_EN.md'] ?? null,
        skills,
        commands,
        connectors,
        programs,
        fileTree,
        files,
      };
    });
  }
}

/** Returns the documents, which are what people read before they install something. */
async function readPreviewFiles(
  root: string,
  fileTree: readonly PluginFileTreeEntry[],
): Promise<Record<string, string>> {
  const documents = fileTree.filter(
    (entry) => entry.type === 'file' && entry.path.toLowerCase().endsWith('.md'),
  );
  const files = await Promise.all(
    documents.slice(0, maxFiles).map(async (entry): Promise<[string, string][]> => {
      const content = await readFile(path.join(root, entry.path));
      return content.length > maxFileBytes ? [] : [[entry.path, content.toString('utf8')]];
    }),
  );
  return Object.fromEntries(files.flat());
}
