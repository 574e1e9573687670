import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { EnterpriseContentType } from '#shared/skills/enterprise-market.ts';
import type { IdentityExtensionStore } from '../../identity-extensions/identity-extension-store.ts';
import type { EnterprisePackages } from '../install/enterprise-packages.ts';
import {
  createPackageRequest,
  type DownloadedPackage,
  isDownloadUrlExpired,
  type PackageRequest,
} from '../install/package-download.ts';
import { enterpriseFolderName } from '../install/package-records.ts';
import type { DownloadInfo } from '../market/records.ts';
import type { ManagedRecord } from './managed-registry.ts';
import type { ManifestItem } from './manifest.ts';

/** For whom resources are installed. */
export interface DeliveryIdentity {
  scope: LocalIdentityScope;
  organizationId: string;
  userId: string;
}

/** Installs and removes the connectors that an organisation requires. The connector area registers it. */
export interface ManagedConnectors {
  install(scope: LocalIdentityScope, marketId: string): Promise<void>;
  remove(scope: LocalIdentityScope, marketId: string): Promise<void>;
  /** Returns whether the connector is still there. */
  has(scope: LocalIdentityScope, marketId: string): boolean;
}

/** Returns the id under which the organisation's market lists a resource. */
export function marketIdOf({
  sourceMarketItemId,
  resourceId,
}: Pick<ManagedRecord, 'sourceMarketItemId' | 'resourceId'>): string {
  return sourceMarketItemId || resourceId;
}

interface Deps {
  store: Pick<IdentityExtensionStore, 'remove'>;
  packages: EnterprisePackages;
  resolveDownload: (
    type: EnterpriseContentType,
    id: string,
    assertCurrent: () => void,
  ) => Promise<DownloadInfo>;
  download: (request: PackageRequest) => Promise<DownloadedPackage>;
  connectors: () => ManagedConnectors | undefined;
  now: () => number;
}

/** Carries out the steps of a plan. A failed step leaves the installed version as it was. */
export class DeliveryExecutor {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the record of a resource as the manifest describes it. */
  createRecord(
    { organizationId: orgId, userId }: DeliveryIdentity,
    item: ManifestItem,
    leaseExpiresAt: number,
    existing?: ManagedRecord,
  ): ManagedRecord {
    const isConnector = item.resource_type === 'connector';
    const now = this.#deps.now();
    return {
      orgId,
      userId,
      resourceType: item.resource_type,
      resourceOrigin: item.resource_origin,
      resourceId: item.resource_id,
      folderName: isConnector
        ? ''
        : (existing?.folderName ?? enterpriseFolderName(item.resource_id)),
      resolvedRevisionId: item.resolved_revision_id,
      targetVersion: item.target_version,
      contentHash: item.content_hash,
      sourceMarketItemId: item.source_market_item_id,
      lastStateHash: null,
      leaseExpiresAt,
      installedAt: existing?.installedAt ?? now,
      updatedAt: now,
    };
  }

  /** Installs or updates a resource. Packages go into the folder. */
  async install(identity: DeliveryIdentity, item: ManifestItem, folderName: string): Promise<void> {
    const { scope } = identity;
    const marketId = item.source_market_item_id || item.resource_id;
    if (item.resource_type === 'connector') {
      await this.#requireConnectors().install(scope, marketId);
    } else {
      await this.#installPackage(identity, item, folderName);
    }
    assertLocalIdentityScope(scope);
  }

  async release({ scope }: DeliveryIdentity, record: ManagedRecord): Promise<void> {
    const { resourceType, folderName } = record;
    if (resourceType === 'connector') {
      await this.#requireConnectors().remove(scope, marketIdOf(record));
      return;
    }
    const kind = resourceType === 'skill' ? 'skills' : 'plugins';
    await this.#deps.store.remove(scope, kind, folderName);
  }

  async #installPackage(
    { scope, organizationId }: DeliveryIdentity,
    item: ManifestItem,
    folderName: string,
  ): Promise<void> {
    const { packages, now } = this.#deps;
    const type = item.resource_type === 'skill' ? 'skills' : 'plugins';
    await withTemporaryDirectory('enterprise-delivery-', async (tempDir) => {
      const { file } = await this.#download(type, item, tempDir, () =>
        assertLocalIdentityScope(scope),
      );
      const origin = {
        id: item.source_market_item_id || item.resource_id,
        organizationId,
        version: item.target_version || undefined,
        installedAt: new Date(now()).toISOString(),
      };
      const target = { scope, folderName, origin };
      if (type === 'skills') await packages.installSkill(file, target);
      else await packages.installPlugin(file, target);
    });
  }

  /** Download addresses expire, so a refused one is replaced once. */
  async #download(
    type: 'skills' | 'plugins',
    item: ManifestItem,
    tempDir: string,
    assertCurrent: () => void,
  ): Promise<DownloadedPackage> {
    const id = item.source_market_item_id || item.resource_id;
    const attempt = async (): Promise<DownloadedPackage> => {
      const info = await this.#deps.resolveDownload(type, id, assertCurrent);
      assertCurrent();
      return this.#deps.download(createPackageRequest(info, tempDir));
    };
    try {
      return await attempt();
    } catch (error) {
      if (!isDownloadUrlExpired(error)) throw error;
      return attempt();
    }
  }

  #requireConnectors(): ManagedConnectors {
    const connectors = this.#deps.connectors();
    if (!connectors) throw new Error('Connectors are not available');
    return connectors;
  }
}
