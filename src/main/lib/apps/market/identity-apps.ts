import type { AppsStatus, InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { APP_MANAGER_ID } from '../constants.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type {
  NkappPackageManagementService,
  PackageLifecycle,
} from '../packages/management/package-management.ts';
import type { NkappAdmission } from './platform-gate.ts';
import { AppsError } from './public-error.ts';

/** The installed applications of an identity. */
export interface AppsHost {
  readonly lifecycle: PackageLifecycle;
  readonly packages: NkappPackageManagementService;
  /** Throws if the runtime cannot run a package with this `manifest.json`. */
  assertRuntimeCompatibility(rawManifest: unknown): void;
  /** Returns whether the application is a part of the product, which users neither see nor manage. */
  isHostIntegrationApp?(appId: string): boolean;
  /** Opens developer tools for the code of an application. */
  debug(appId: string): Promise<void>;
}

/** The installed applications of the active identity, as far as users may know of them. */
export class IdentityApps {
  readonly #readHost: () => AppsHost | undefined;
  readonly #admission: Pick<NkappAdmission, 'read'>;

  constructor(readHost: () => AppsHost | undefined, admission: Pick<NkappAdmission, 'read'>) {
    this.#readHost = readHost;
    this.#admission = admission;
  }

  /** Undefined until the applications of the identity are known. Each identity has a host of its own. */
  get host(): AppsHost | undefined {
    return this.#readHost();
  }

  /** Throws if the applications are switched off. The returned check also throws if they were meanwhile. */
  assertAdmitted(): () => void {
    const admission = this.#admission;
    const { generation } = admission.read();
    const check = (): void => {
      const current = admission.read();
      if (!current.userAppsEnabled || current.generation !== generation) {
        throw new AppsError('apps-disabled');
      }
    };
    check();
    return check;
  }

  readStatus(): AppsStatus {
    const { state, userAppsEnabled } = this.#admission.read();
    if (state === 'undecided') return 'undecided';
    if (!userAppsEnabled) return 'disabled';
    const status = this.host?.lifecycle.managementSnapshot.status ?? 'pending';
    return status === 'unsupported' ? 'disabled' : status;
  }

  requireHost(): AppsHost {
    const host = this.host;
    if (host) return host;
    throw new AppsError('apps-unavailable');
  }

  requireReadyHost(): AppsHost {
    const host = this.requireHost();
    if (host.lifecycle.managementSnapshot.status === 'ready') return host;
    throw new AppsError('apps-unavailable');
  }

  listVisible(): readonly ManagementItem[] {
    const items = this.host?.lifecycle.managementSnapshot.items ?? [];
    return items.filter((record) => !this.isInternal(record.appId) && !isHidden(record));
  }

  listUpdatable(): readonly ManagementItem[] {
    return this.listVisible().filter(
      ({ installationSource, canReplace }) => !installationSource && canReplace,
    );
  }

  find(appId: string): ManagementItem | undefined {
    const items = this.host?.lifecycle.managementSnapshot.items;
    return items?.find((record) => record.appId === appId);
  }

  /** Returns whether an application is a part of the product, which users neither see nor manage. */
  isInternal(appId: string): boolean {
    return appId === APP_MANAGER_ID || this.host?.isHostIntegrationApp?.(appId) === true;
  }
}

/** Returns whether an application asks not to be shown to users. */
export function isHidden(record: Pick<ManagementItem, 'presentation'> | undefined): boolean {
  return record?.presentation?.hidden === true;
}

/** Returns what pages learn about an installed application. */
export function toItem({
  archiveSha256: _archiveSha256,
  operationId: _operationId,
  permissions: _permissions,
  views: _views,
  defaultView: _defaultView,
  deskContribution: _deskContribution,
  ...item
}: ManagementItem): InstalledAppItem {
  return item;
}
