import type { AppCatalogSnapshot, AppSidebarEntry } from '#shared/apps/views.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppCatalog } from '../../views/app-catalogs.ts';
import type { InstallationRecord } from '../store/installation-record.ts';
import {
  admitsUserEntry,
  buildInstalledCatalogEntry,
  buildManagementItem,
  type ConnectorApplication,
  type InstalledCatalogEntry,
  type ManagementItem,
  toPendingItem,
} from './catalogs.ts';
import type { LaunchFailure } from './compatibility.ts';
import type { InstalledIconCache } from './installed-icons.ts';

export interface ManagementSnapshot {
  readonly status: AppCatalogSnapshot<unknown>['status'];
  /** Rises with each publication. */
  readonly generation: number;
  readonly items: readonly ManagementItem[];
}

export interface PublisherOptions {
  readonly installedCatalog: AppCatalog<InstalledCatalogEntry>;
  readonly sidebarCatalog: AppCatalog<AppSidebarEntry>;
  readonly icons: Pick<InstalledIconCache, 'get'>;
  readonly logger: Pick<CategoryLogger, 'warn'>;
  readonly connectors?: {
    setApplications: (applications: readonly ConnectorApplication[]) => void;
  };
  readonly isEnabled: (appId: string) => boolean;
  readonly isProjected: (appId: string) => boolean;
  readonly isVisible: (appId: string) => boolean;
  readonly isProtected: (appId: string) => boolean;
  readonly isHostIntegration: (appId: string) => boolean;
  readonly assertInstalledAccess: (record: InstallationRecord) => void;
  readonly getFailure: (record: InstallationRecord) => LaunchFailure | undefined;
}

/** Tells windows and connectors which applications are installed, and in which state. */
export class CatalogPublisher {
  readonly #options: PublisherOptions;
  readonly #changed: Emitter<void>;
  #management: ManagementSnapshot = Object.freeze({ status: 'pending', generation: 0, items: [] });

  constructor(options: PublisherOptions) {
    this.#options = options;
    this.#changed = new Emitter((error) => {
      options.logger.warn('A listener of the installed applications has failed', { error });
    });
  }

  get management(): ManagementSnapshot {
    return this.#management;
  }

  onManagementChanged(listener: () => void): Dispose {
    return this.#changed.on(listener);
  }

  publishPreparedCatalogs(
    records: readonly InstallationRecord[],
    status: 'pending' | 'ready' = 'ready',
  ): void {
    const { installedCatalog, sidebarCatalog } = this.#options;
    if (status === 'ready') this.publishConnectorApplications(records);
    const visible = records.filter(({ appId }) => this.#options.isVisible(appId));
    const entries = visible.map((record) => this.#buildEntry(record));
    installedCatalog.publish(entries, status);
    const items = visible.map((record, index) => this.#buildItem(record, entries[index]!));
    if (status === 'pending') {
      this.publishPendingManagement(items);
      return;
    }
    sidebarCatalog.publish(
      entries
        .filter((entry) => entry.enabled && entry.available && admitsUserEntry(entry))
        .flatMap(({ appId, installationRevision, name, displayName, sidebarViewIds }) =>
          sidebarViewIds.map((viewId) => ({
            appId,
            viewId,
            installationRevision,
            name,
            ...(displayName && { displayName }),
          })),
        ),
    );
    this.#publishManagement('ready', items);
  }

  /** Shows the applications as not ready yet. */
  publishPendingManagement(items: readonly ManagementItem[] = this.#management.items): void {
    this.#publishManagement('pending', items.map(toPendingItem));
  }

  #publishManagement(prepared: 'pending' | 'ready', items: readonly ManagementItem[]): void {
    const isSupported = this.#options.installedCatalog.read().status !== 'unsupported';
    const status = isSupported ? prepared : 'unsupported';
    const generation = this.#management.generation + 1;
    this.#management = Object.freeze({ status, generation, items: Object.freeze([...items]) });
    this.#changed.emit();
  }

  /** Shows at once that an application cannot be used, while it is being stopped. */
  markUnavailable(appId: string): void {
    const { installedCatalog } = this.#options;
    const { status, entries } = installedCatalog.read();
    if (status !== 'ready') return;
    installedCatalog.publish(
      entries.map((entry) => (entry.appId === appId ? { ...entry, available: false } : entry)),
    );
  }

  publishConnectorApplications(records: readonly InstallationRecord[]): void {
    const { connectors, isEnabled, isHostIntegration } = this.#options;
    connectors?.setApplications(
      records.map((record) => {
        const { appId, installationId, manifest } = record;
        const isBuiltin = isHostIntegration(appId);
        return Object.freeze({
          appId,
          installationId,
          enabled: isEnabled(appId) && (!isBuiltin || this.#isPermitted(record)),
          usageOrigin: isBuiltin ? 'builtin' : 'installed',
          ...(!admitsUserEntry(manifest) && { publicExposure: false }),
        });
      }),
    );
  }

  #isPermitted(record: InstallationRecord): boolean {
    try {
      this.#options.assertInstalledAccess(record);
      return true;
    } catch (error) {
      const { appId } = record;
      const message = 'A host integration is not available to the identity';
      this.#options.logger.warn(message, { appId, error: errorMessage(error) });
      return false;
    }
  }

  #buildEntry(record: InstallationRecord): InstalledCatalogEntry {
    const { isEnabled, isProjected, isHostIntegration } = this.#options;
    const { appId } = record;
    return buildInstalledCatalogEntry(record, {
      isEnabled: isEnabled(appId),
      isProjected: isProjected(appId),
      isHostIntegration: isHostIntegration(appId),
    });
  }

  #buildItem(record: InstallationRecord, entry: InstalledCatalogEntry): ManagementItem {
    const { icons, isProtected, getFailure } = this.#options;
    return buildManagementItem(record, entry, {
      isProtected: isProtected(record.appId),
      iconUrl: icons.get(record.appId),
      failure: getFailure(record),
    });
  }
}
