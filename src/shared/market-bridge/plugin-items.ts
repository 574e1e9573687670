import { localizedTextFromLegacyFields } from '#shared/mcp/connector-bridge/localized-text.ts';

/** An installed plugin as the market pages get it. */
export interface InstalledPluginBridgeItem {
  folderName: string;
  name: string;
  disabled: boolean;
  displayName?: string;
  displayNameI18n?: Record<string, string>;
  version?: string;
  pluginId?: string;
  marketVersion?: string;
}

interface InstalledPlugin {
  folderName?: string;
  name: string;
  nameEn?: string;
  nameZh?: string;
  disabled?: boolean;
  version?: string;
  enterpriseSource?: { pluginId?: string; marketVersion?: string };
}

export function mapInstalledPluginsToBridgeItems(
  plugins: readonly InstalledPlugin[],
): InstalledPluginBridgeItem[] {
  return plugins.flatMap(({ folderName, name, disabled, version, enterpriseSource, ...names }) => {
    if (!folderName) return [];
    const displayName = names.nameZh?.trim() || names.nameEn?.trim();
    const displayNameI18n = localizedTextFromLegacyFields(names.nameEn || name, names.nameZh);
    const pluginId = enterpriseSource?.pluginId?.trim();
    const marketVersion = enterpriseSource?.marketVersion?.trim();
    return [
      {
        folderName,
        name,
        disabled: disabled === true,
        ...(displayName && displayName !== name && { displayName }),
        ...(displayNameI18n && { displayNameI18n }),
        ...(version && { version }),
        ...(pluginId && { pluginId }),
        ...(marketVersion && { marketVersion }),
      },
    ];
  });
}

/** An item of the organisation's market as the market pages get it. */
export interface EnterpriseMarketBridgeItem {
  id: string;
  name: string;
  displayName: string;
  description: string;
  version: string;
  collectionId: string;
  downloadUrl?: string;
  contains: object;
  source: 'enterprise';
  fileHash?: string;
  fileSize?: number;
}

type CatalogItem = Pick<EnterpriseMarketBridgeItem, 'id' | 'name' | 'collectionId'> &
  Partial<EnterpriseMarketBridgeItem>;

export function toEnterpriseMarketItem(item: CatalogItem): EnterpriseMarketBridgeItem {
  const { id, name, displayName, description, version, collectionId, downloadUrl } = item;
  return {
    id,
    name,
    displayName: displayName?.trim() || name,
    description: description ?? '',
    version: version ?? '',
    collectionId,
    downloadUrl,
    contains: item.contains ?? {},
    source: 'enterprise',
    ...(item.fileHash && { fileHash: item.fileHash }),
    ...(typeof item.fileSize === 'number' && { fileSize: item.fileSize }),
  };
}
