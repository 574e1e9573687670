import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type {
  EnterpriseContentType,
  EnterpriseMarketItem,
} from '#shared/skills/enterprise-market.ts';
import type { EnterpriseMarketplaceService } from '../market/marketplace-service.ts';
import { type DownloadInfo, readDownloadInfo, readText } from '../market/records.ts';
import { type ConnectorInstallDeps, EnterpriseConnectorInstalls } from './connector-installs.ts';
import type { DownloadStatsReporter } from './download-stats.ts';
import type { EnterprisePackages } from './enterprise-packages.ts';
import type { EnterpriseSkillDetail, PackagePreviews } from './package-previews.ts';
import {
  createPackageRequest,
  type DownloadedPackage,
  isDownloadUrlExpired,
  type PackageRequest,
} from './package-download.ts';
import {
  enterpriseFolderName,
  type NamedItem,
  type PackageOrigin,
  toMarketItem,
} from './package-records.ts';
import { EnterprisePluginDownload } from './plugin-download.ts';
import type { ObserveInstall } from './observe-plugin-install.ts';

export interface SkillInstallResult {
  success: true;
  /** The folder of the installed skill. */
  folderName: string;
  version: string;
}

interface Deps extends ConnectorInstallDeps {
  marketplace: Pick<EnterpriseMarketplaceService, 'authorizeItem' | 'fetchDownloadInfo'>;
  isLegacyMarketFallbackBlocked: () => boolean;
  packages: EnterprisePackages;
  previews: PackagePreviews;
  downloadZip: (request: PackageRequest) => Promise<DownloadedPackage>;
  observePluginInstall: ObserveInstall;
  downloadStatsReporter: DownloadStatsReporter;
  requireScope: () => LocalIdentityScope;
  getOrgId: () => string | undefined;
  /** Throws if the organisation manages the folder itself. */
  assertReplaceable: (type: 'skills' | 'plugins', folderName: string) => void;
  getNowIso: () => string;
  /** Returns the identity that the caller works for, or undefined where all accounts share their extensions. */
  captureOwner: () => LocalIdentityScope | undefined;
}

/** Installs what an organisation's market offers. Download addresses expire, so each is renewed once. */
export class EnterpriseMarketplaceInstallService extends EnterpriseConnectorInstalls {
  readonly #deps: Deps;
  readonly #plugins: EnterprisePluginDownload;

  constructor(deps: Deps) {
    super(deps);
    this.#deps = deps;
    this.#plugins = new EnterprisePluginDownload({
      ensureItemDownloadUrl: (item) => this.ensureItemDownloadUrl('plugins', item),
      refreshItem: (item) => this.refreshEnterpriseMarketItemDownloadInfo('plugins', item),
      downloadZip: deps.downloadZip,
      outcomeOf: (error) => deps.observePluginInstall.outcomeOf(error),
      onExpired: ({ id: pluginId, collectionId }) =>
        deps.log.info('Enterprise plugin download URL expired, refreshing market item', {
          pluginId,
          collectionId,
        }),
    });
  }

  /** Returns the item with a new download address, or null if there is none. */
  async refreshEnterpriseMarketItemDownloadInfo<Item extends NamedItem>(
    contentType: EnterpriseContentType,
    item: Item,
  ): Promise<Item | null> {
    const { marketplace, premium, isLegacyMarketFallbackBlocked, log } = this.#deps;
    const { id: itemId, collectionId } = item;
    try {
      const market = contentType === 'connectors' ? undefined : premium();
      const info = market && readDownloadInfo(await market.readDetail(contentType, itemId));
      if (info) return withDownloadInfo(item, info);
      if (isLegacyMarketFallbackBlocked()) {
        const message = 'Legacy download refresh blocked, keeping list-embedded downloadUrl';
        log.debug(message, { contentType, itemId });
        return null;
      }
      return withDownloadInfo(item, await marketplace.fetchDownloadInfo(contentType, itemId));
    } catch (error) {
      const fields = { contentType, itemId, collectionId, error: errorMessage(error) };
      log.warn('Failed to refresh enterprise market item download info', fields);
      return null;
    }
  }

  /** Returns the item to download from. Skills and plugins are looked up again, whatever the caller says of them. */
  async ensureItemDownloadUrl(
    contentType: EnterpriseContentType,
    item: NamedItem,
  ): Promise<NamedItem> {
    const { marketplace, captureOwner, log } = this.#deps;
    if (contentType !== 'connectors' && captureOwner()) {
      return marketplace.authorizeItem(contentType, item.id);
    }
    const fresh = await this.refreshEnterpriseMarketItemDownloadInfo(contentType, item);
    if (fresh?.downloadUrl?.trim()) return fresh;
    if (item.downloadUrl?.trim()) {
      const { id: itemId, collectionId } = item;
      const message = 'Enterprise download API unavailable, falling back to embedded download URL';
      log.warn(message, { contentType, itemId, collectionId });
    }
    return item;
  }

  async getEnterpriseSkillDetail({
    item,
  }: {
    item: NamedItem;
  }): Promise<EnterpriseSkillDetail & { item: EnterpriseMarketItem }> {
    const { previews } = this.#deps;
    return this.#readPreview('skills', item, (current) => previews.readSkill(current));
  }

  /** Reads something from a plugin that need not be installed. */
  readPluginPreview<Detail extends object>(
    item: NamedItem,
    read: (directory: string) => Promise<Detail>,
  ): Promise<Detail & { item: EnterpriseMarketItem }> {
    const { previews } = this.#deps;
    return this.#readPreview('plugins', item, (current) => previews.readPlugin(current, read));
  }

  /** Installs a skill for the current identity. An installed version is updated and keeps the user's switch. */
  async installSkillFromItem(
    item: NamedItem,
    assertCommit: () => void = () => {},
    prepareTarget?: (target: string, item: NamedItem) => Promise<void>,
  ): Promise<{ item: NamedItem; result: SkillInstallResult }> {
    const current = await this.ensureItemDownloadUrl('skills', item);
    assertCommit();
    try {
      const result = await this.#installSkill(current, assertCommit, prepareTarget);
      return { item: current, result };
    } catch (error) {
      if (!isDownloadUrlExpired(error)) throw error;
      const { id: skillId, collectionId } = current;
      const fields = { skillId, collectionId };
      this.#deps.log.info('Enterprise skill download URL expired, refreshing market item', fields);
      const fresh = await this.refreshEnterpriseMarketItemDownloadInfo('skills', current);
      if (!fresh?.downloadUrl?.trim()) {
        this.#deps.log.warn('Enterprise skill refresh returned no download URL', fields);
        throw error;
      }
      assertCommit();
      return { item: fresh, result: await this.#installSkill(fresh, assertCommit, prepareTarget) };
    }
  }

  installEnterprisePlugin(request: {
    item: NamedItem;
    operationKind?: 'install' | 'update';
    operationId?: string;
    diagnosticEntry?: string;
  }): Promise<{ success: true; folderName: string }> {
    const { item, operationKind = 'install', operationId, diagnosticEntry } = request;
    const { observePluginInstall, packages, requireScope, assertReplaceable } = this.#deps;
    const scope = requireScope();
    const operation = { pluginId: item.id, operationKind, operationId, entry: diagnosticEntry };
    return observePluginInstall.run(operation, (diagnostics) =>
      withTemporaryDirectory('enterprise-plugin-', async (directory) => {
        const { item: current, download } = await this.#plugins.downloadPluginZipWithRefresh(
          item,
          directory,
          diagnostics,
        );
        const folderName = enterpriseFolderName(current.id);
        assertReplaceable('plugins', folderName);
        const origin = this.#originOf(current);
        await packages.installPlugin(download.file, { scope, folderName, origin });
        this.#deps.downloadStatsReporter.report('plugins', current);
        return { success: true, folderName };
      }),
    );
  }

  downloadPluginZipWithRefresh: EnterprisePluginDownload['downloadPluginZipWithRefresh'] = (
    ...request
  ) => this.#plugins.downloadPluginZipWithRefresh(...request);

  async #installSkill(
    item: NamedItem,
    assertCommit: () => void,
    prepareTarget: ((target: string, item: NamedItem) => Promise<void>) | undefined,
  ): Promise<SkillInstallResult> {
    const { packages, downloadZip, requireScope, assertReplaceable } = this.#deps;
    const scope = requireScope();
    assertCommit();
    return withTemporaryDirectory('enterprise-skill-', async (tempDir) => {
      const { file } = await downloadZip(createPackageRequest(item, tempDir));
      const folderName = enterpriseFolderName(item.id);
      assertReplaceable('skills', folderName);
      await packages.installSkill(file, {
        scope,
        folderName,
        origin: this.#originOf(item),
        assertCommit,
        prepareTarget: prepareTarget && ((directory) => prepareTarget(directory, item)),
      });
      this.#deps.downloadStatsReporter.report('skills', item);
      return { success: true, folderName, version: item.version ?? '' };
    });
  }

  async #readPreview<Detail extends object>(
    contentType: 'skills' | 'plugins',
    item: NamedItem,
    read: (item: NamedItem) => Promise<Detail>,
  ): Promise<Detail & { item: EnterpriseMarketItem }> {
    const current = await this.ensureItemDownloadUrl(contentType, item);
    try {
      return { ...(await read(current)), item: toMarketItem(current) };
    } catch (error) {
      if (!isDownloadUrlExpired(error)) throw error;
      const { id: skillId, collectionId } = current;
      const message = 'Enterprise skill detail download URL expired, refreshing market item';
      this.#deps.log.info(message, { skillId, collectionId });
      const fresh = await this.refreshEnterpriseMarketItemDownloadInfo(contentType, item);
      if (!fresh?.downloadUrl?.trim()) throw error;
      return { ...(await read(fresh)), item: toMarketItem(fresh) };
    }
  }

  #originOf({ id, collectionId, version }: NamedItem): PackageOrigin {
    const { getOrgId, getNowIso } = this.#deps;
    return {
      id,
      collectionId,
      organizationId: getOrgId(),
      version: readText(version),
      installedAt: getNowIso(),
    };
  }
}

/** Missing fields of the new information keep their old values. */
function withDownloadInfo<Item extends NamedItem>(item: Item, info: DownloadInfo): Item {
  const { downloadUrl, fileHash = item.fileHash, fileSize = item.fileSize } = info;
  return { ...item, downloadUrl, fileHash, fileSize };
}
