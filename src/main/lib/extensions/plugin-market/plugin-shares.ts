import * as z from 'zod';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { pluginLinksPath } from '#shared/extension-market/paths.ts';
import type { UploadCredentials } from '#shared/extension-market/market-wire.ts';
import type { SelectedPluginPackage } from '#shared/extension-market/plugin-records.ts';
import type { SharedLink } from '#shared/extension-market/skill-records.ts';
import { CodedError } from '#shared/errors.ts';
import { writePluginShareMetadata } from '../plugins/origin-metadata.ts';
import { collectConnectorPreview, readPluginConnectors } from '../plugins/package/connectors.ts';
import { readPluginManifest } from '../plugins/package/manifest.ts';
import { scanPluginCommands, scanPluginSkills } from '../plugins/package/package-content.ts';
import { copyPluginForOthers } from '../plugins/package/published-copy.ts';
import type { PluginDirectories } from '../plugins/plugin-roots.ts';
import { normalizePackageHash } from '../skill-market/install/download.ts';
import { assertShareSize, packageSkillToZip } from '../skill-market/sharing/skill-package.ts';
import { toIsoTime } from '../skill-market/sharing/share-service.ts';
import type { SkillApiClientImpl } from '../skill-market/skill-api-client.ts';
import type { PluginSelections } from './plugin-selections.ts';

interface Deps {
  api: Pick<SkillApiClientImpl, 'createShare' | 'issueUploadCredentials' | 'readShare'>;
  upload: (credentials: UploadCredentials, zip: Buffer, fileName: string) => Promise<void>;
  directories: Pick<PluginDirectories, 'captureScope' | 'resolveUserPluginDir'>;
  selections: PluginSelections;
}

/** The record of a share as the skill market returns it. */
const shareRecordSchema = z.object({
  shareId: z.string(),
  extensionType: z.string(),
  extensionId: z.string().optional(),
  sharerName: z.string().optional(),
  status: z.string().optional(),
});

/** Shares the user's plugins by link and fetches what others share. */
export class PluginShares {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async sharePlugin(folderName: string): Promise<SharedLink> {
    const { api, upload, directories } = this.#deps;
    const scope = directories.captureScope();
    const { directory, source } = await directories.resolveUserPluginDir(folderName);
    if (source === 'enterprise') throw new CodedError('PLUGIN_MANAGED_BY_ORGANIZATION');
    const zip = await withTemporaryDirectory('plugin-share-', async (copy) => {
      await copyPluginForOthers(directory, copy);
      return packageSkillToZip(copy, folderName);
    });
    assertShareSize(zip.length);
    const credentials = await api.issueUploadCredentials();
    if (scope) assertLocalIdentityScope(scope);
    await upload(credentials, zip, `${folderName}.zip`);
    const share = await api.createShare(pluginLinksPath, {
      upload_id: credentials.upload_id,
      folder_name: folderName,
      preview_json: JSON.stringify(await describePlugin(directory, folderName)),
    });
    if (scope) assertLocalIdentityScope(scope);
    return {
      shareId: share.share_id,
      shareUrl: share.share_url,
      expiresAt: toIsoTime(share.expires_at),
    };
  }

  /**
   * Fetches a shared plugin, which the user may then install. They see what is in the package itself, and not what its
   * owner says about it.
   */
  async selectSharedPlugin(shareId: string): Promise<SelectedPluginPackage> {
    const { record, downloadUrl, fileHash } = await this.#readShare(shareId);
    const { status, extensionType, extensionId = null, sharerName } = record;
    if (extensionType !== 'plugin') throw new CodedError('SHARE_EXTENSION_TYPE_MISMATCH');
    if (status !== 'active' || !downloadUrl) throw new CodedError('PLUGIN_SHARE_UNAVAILABLE');
    const selected = await this.#deps.selections.selectPackageFromUrl(
      downloadUrl,
      fileHash,
      (root) => writePluginShareMetadata(root, { shareId, extensionId }),
    );
    return { ...selected, sharerName };
  }

  async #readShare(shareId: string) {
    const answer = await this.#deps.api.readShare(pluginLinksPath, shareId);
    const record = shareRecordSchema.parse(answer);
    if (record.shareId !== shareId) throw new CodedError('PLUGIN_SHARE_UNAVAILABLE');
    const read = (key: string): string | undefined => {
      const value = answer[key];
      return typeof value === 'string' && value !== '' ? value : undefined;
    };
    const fileHash = normalizePackageHash(read('fileHash'));
    return { record, downloadUrl: read('downloadUrl'), fileHash };
  }
}

async function describePlugin(directory: string, folderName: string): Promise<object> {
  const manifest = await readPluginManifest(directory);
  const [skills, commands, connectors] = await Promise.all([
    scanPluginSkills(directory),
    scanPluginCommands(directory),
    readPluginConnectors(directory, manifest),
  ]);
  return {
    folderName,
    pluginName: manifest.name,
    skills: skills.map(({ name }) => ({ name })),
    commands: commands.map(({ name }) => ({ name })),
    connectors: collectConnectorPreview({ connectors }),
  };
}
