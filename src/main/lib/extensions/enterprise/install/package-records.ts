import { sha256Hex } from '#main/lib/system/digest.ts';
import type { PluginEnterpriseOrigin } from '#shared/plugins/plugin-records.ts';
import type { EnterpriseMarketItem } from '#shared/skills/enterprise-market.ts';
import { toFolderName } from '#shared/skills/folder-name.ts';

/** An item of which only the id is certain, because a page has named it. */
export type NamedItem = Pick<EnterpriseMarketItem, 'id'> & Partial<EnterpriseMarketItem>;

/** Returns the item with everything that screens show of it. */
export function toMarketItem(item: NamedItem): EnterpriseMarketItem {
  const { id, name = id } = item;
  return {
    name,
    displayName: name,
    description: '',
    version: '',
    collectionId: '',
    source: 'enterprise',
    ...item,
  };
}

/** Where an organisation's package comes from. It is recorded in the installed copy. */
export interface PackageOrigin {
  /** The market's id of the resource. */
  id: string;
  collectionId?: string;
  organizationId?: string;
  version?: string;
  installedAt: string;
}

/** Returns the folder in which a resource of the organisation is installed. It stays the same for all versions. */
export function enterpriseFolderName(resourceId: string): string {
  const name = toFolderName(resourceId);
  if (name !== '' && name === resourceId) return name;
  // Different ids must not share a folder because of what was replaced.
  return [name, sha256Hex(resourceId).slice(0, 8)].filter(Boolean).join('-');
}

/** Returns the frontmatter that marks a skill as the organisation's. */
export function toSkillMarks(origin: PackageOrigin): Record<string, string | undefined> {
  return {
    install_source: 'enterprise-market',
    skill_id: origin.id,
    enterprise_collection_id: origin.collectionId,
    enterprise_org_id: origin.organizationId,
    enterprise_installed_at: origin.installedAt,
    ...(origin.version && { version: origin.version }),
  };
}

export function toPluginOrigin(origin: PackageOrigin): PluginEnterpriseOrigin {
  const { id, collectionId, organizationId, version, installedAt } = origin;
  return {
    pluginId: id,
    collectionId,
    orgId: organizationId,
    marketVersion: version,
    installedAt,
  };
}
