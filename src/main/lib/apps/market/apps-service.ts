import type { AppAccess } from '#shared/apps/access.ts';
import type { AppOpenMode } from '#shared/apps/manifest.ts';
import type {
  AppOperationType,
  AppsStatus,
  InstalledAppItem,
  OfferedRelease,
  SelectedAppPackage,
} from '#shared/apps/installed-apps.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type { PackageCaller, PackageLifecycle } from '../packages/management/package-management.ts';
import type { DamagedApp } from '../packages/store/damaged-apps.ts';
import { AppOperations, type OperationResult } from './app-operations.ts';
import { type AppsHost, IdentityApps, isHidden, toItem } from './identity-apps.ts';
import { installRelease } from './install-release.ts';
import type { AppCatalogSource, AppRelease, MarketDetail, MarketPage } from './market-ports.ts';
import type { MarketSources } from './market-sources.ts';
import type { NkappAdmission } from './platform-gate.ts';
import { AppsError } from './public-error.ts';
import { ReleaseReferences } from './release-references.ts';
import { describeSelected, installSelected } from './selected-package.ts';
import { assertOfferable, isUpgrade, NkappUpdateService } from './update-service.ts';
import { type WindowLaunch, WindowLaunches } from './window-launches.ts';

interface Deps {
  /** Returns undefined until the applications of the identity are known. Each identity has a host of its own. */
  readHost: () => AppsHost | undefined;
  readSources: () => MarketSources;
  admission: Pick<NkappAdmission, 'read'>;
  readIdentityKey: () => string | null;
  /** Withdraws what the user has allowed an application that was removed. Returns the warnings. */
  revokeRemoved?: (app: ManagementItem) => Promise<readonly string[]>;
  log: Pick<CategoryLogger, 'warn'>;
  now?: () => number;
}

/** The installation that a page has shown. */
export type ShownInstallation = Pick<InstalledAppItem, 'installationId' | 'revision'>;

export interface AppDetail {
  readonly appId: string;
  readonly market?: MarketDetail;
  readonly installed?: InstalledAppItem;
  /** What the installed version may do. */
  readonly access?: readonly AppAccess[];
  readonly update?: OfferedRelease;
}

type ReleaseAnswer =
  | { readonly status: 'available'; readonly release: OfferedRelease }
  | {
      readonly status: 'unavailable';
      readonly reason: string;
      readonly compatibilityReason?: string;
    };

/** Lists the installed applications and those on offer, and carries out what the user does with them. */
export class AppsService {
  readonly #deps: Deps;
  readonly #operations: AppOperations;
  readonly #updates: NkappUpdateService;
  readonly #references: ReleaseReferences;
  readonly #apps: IdentityApps;
  readonly #launches = new WindowLaunches();
  readonly #changed = new Emitter();

  /** Fires when an application or an operation changes. */
  readonly onChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    const { readIdentityKey, readSources, log, now = Date.now } = deps;
    this.#apps = new IdentityApps(deps.readHost, deps.admission);
    this.#references = new ReleaseReferences(now);
    const onChanged = (): void => this.#changed.emit();
    const assertAdmitted = (): (() => void) => this.#apps.assertAdmitted();
    this.#operations = new AppOperations({ assertAdmitted, readIdentityKey, now, onChanged, log });
    this.#updates = new NkappUpdateService({
      readInstalled: () => this.#apps.listUpdatable(),
      readSource: () => readSources().release,
      assertRuntimeCompatibility: (manifest) =>
        this.#apps.requireHost().assertRuntimeCompatibility(manifest),
      now,
      onFound: onChanged,
      log,
    });
  }

  /** Drops what depends on the earlier state of the installed applications. */
  readonly handleHostChange = (): void => {
    // The installed applications may still be read. What the user has chosen meanwhile is installed after that.
    const packages = this.#apps.host?.packages;
    this.#updates.clear();
    this.#references.keepOnly(packages);
    this.#changed.emit();
  };

  listInstalled(): {
    status: AppsStatus;
    items: readonly (InstalledAppItem & { availableVersion?: string })[];
  } {
    const status = this.#apps.readStatus();
    if (status !== 'ready' && status !== 'pending') return { status, items: [] };
    if (status === 'ready') void this.#updates.checkIfDue();
    const items = this.#apps.listVisible().map((record) => {
      const availableVersion = this.#updates.getCached(record)?.version;
      return { ...toItem(record), ...(availableVersion !== undefined && { availableVersion }) };
    });
    return { status, items };
  }

  async listMarket(request: Parameters<AppCatalogSource['list']>[0]): Promise<MarketPage> {
    const assertStillAdmitted = this.#apps.assertAdmitted();
    const page = await this.#deps.readSources().catalog.list(request);
    assertStillAdmitted();
    return page;
  }

  async getDetail(appId: string): Promise<AppDetail> {
    const assertStillAdmitted = this.#apps.assertAdmitted();
    const host = this.#apps.host;
    const status = this.#apps.readStatus();
    const record = this.#apps.find(appId);
    if (this.#apps.isInternal(appId) || isHidden(record)) throw new AppsError('app-not-found');
    const installed = record && toItem(record);
    const access = record && (await host?.packages.describeAccess(appId));
    const known = {
      appId,
      ...(installed && { installed }),
      ...(access && { access }),
    };
    if (installed && (installed.installationSource || status === 'pending')) {
      assertStillAdmitted();
      return known;
    }
    const market = await this.#readMarketDetail(appId, installed !== undefined);
    if (!market && !installed) {
      throw new AppsError(status === 'ready' ? 'app-not-found' : 'apps-unavailable');
    }
    const release = record && this.#updates.getCached(record);
    assertStillAdmitted();
    return {
      ...known,
      ...(market && { market }),
      ...(release && { update: this.reference(appId, release) }),
    };
  }

  /** The marketplace is only needed for what is not installed. */
  async #readMarketDetail(appId: string, isInstalled: boolean): Promise<MarketDetail | undefined> {
    try {
      const detail = await this.#deps.readSources().catalog.get(appId);
      return detail && detail.item.fields.presentation?.hidden !== true ? detail : undefined;
    } catch (error) {
      if (isInstalled) return undefined;
      throw error;
    }
  }

  /** Finds the release that would be installed now, or that would replace the installed one. */
  async queryRelease(appId: string): Promise<ReleaseAnswer> {
    const assertStillAdmitted = this.#apps.assertAdmitted();
    if (this.#apps.isInternal(appId)) throw new AppsError('app-not-found');
    const record = this.#apps.find(appId);
    const { version = '', archiveSha256 = '' } = record ?? {};
    const { release: source } = this.#deps.readSources();
    const [result] = await source.queryMetadata([
      record
        ? { appId, intent: 'update', installed: { version, archiveSha256 } }
        : { appId, intent: 'install' },
    ]);
    assertStillAdmitted();
    if (result?.appId !== appId) throw new AppsError('invalid-response');
    const { status, release, reason = 'no-release', compatibilityReason } = result;
    if (status === 'available' && release) {
      if (record && !isUpgrade(version, release.version)) {
        return { status: 'unavailable', reason: 'no-release' };
      }
      return { status: 'available', release: this.reference(appId, release) };
    }
    return {
      status: 'unavailable',
      reason,
      ...(compatibilityReason && { compatibilityReason }),
    };
  }

  /** Returns the release as pages see it. They install it by its reference. */
  reference(appId: string, release: AppRelease): OfferedRelease {
    const { version, nkappRawMeta, toolPageServers, sizeBytes, notes } = release;
    assertOfferable(appId, release);
    const host = this.#apps.requireHost();
    host.assertRuntimeCompatibility(nkappRawMeta);
    const packageRef = this.#references.add({
      packages: host.packages,
      downloader: this.#deps.readSources().package,
      appId,
      release: structuredClone(release),
      replaces: this.#apps.find(appId)?.operationId,
    });
    return {
      version,
      packageRef,
      nkappRawMeta: structuredClone(nkappRawMeta),
      ...(toolPageServers && { toolPageServers }),
      sizeBytes,
      ...(notes !== undefined && { notes }),
    };
  }

  install(appId: string, packageRef: string): { operationId: string } {
    return this.startOperation(appId, 'install', () => this.#installRelease(appId, packageRef));
  }

  update(appId: string, packageRef: string): { operationId: string } {
    const shown = this.#apps.find(appId);
    return this.startOperation(appId, 'update', () => {
      if (!shown) throw new AppsError('installation-changed');
      if (!shown.canReplace) throw new AppsError('app-protected');
      return this.#installRelease(appId, packageRef, shown);
    });
  }

  async #installRelease(
    appId: string,
    packageRef: string,
    previous?: ManagementItem,
  ): Promise<OperationResult> {
    const reference = this.#references.require(packageRef, appId);
    const { packages, downloader, release, replaces } = reference;
    if (previous && previous.operationId !== replaces) throw new AppsError('installation-changed');
    const archive = await downloader.download(appId, release);
    // The identity, and with it the place of installation, may have changed during the download.
    if (this.#apps.requireHost().packages !== packages) throw new AppsError('install-expired');
    const { version, archiveSha256, nkappRawMeta, toolPageServers } = release;
    const result = await installRelease(packages, this.#caller(), {
      appId,
      version,
      archiveSha256,
      archive,
      nkappRawMeta,
      ...(toolPageServers && { toolPageServers }),
      ...(previous && { previous }),
    });
    this.#references.delete(packageRef);
    return result;
  }

  uninstall(
    appId: string,
    expected: ShownInstallation,
    removeData: boolean,
  ): { operationId: string } {
    return this.startOperation(appId, 'uninstall', () =>
      this.runUninstall(appId, expected, removeData),
    );
  }

  async runUninstall(
    appId: string,
    expected?: ShownInstallation,
    removeData = false,
  ): Promise<{ removed: true; warnings: readonly string[] }> {
    const { packages } = this.#apps.requireReadyHost();
    const record = this.#apps.find(appId);
    const isExpected =
      !expected ||
      (record?.installationId === expected.installationId && record.revision === expected.revision);
    if (!isExpected) throw new AppsError('installation-changed');
    if (record?.canUninstall === false) throw new AppsError('app-protected');
    await packages.uninstall(this.#caller(), appId, {
      ...(record && { expectedInstallation: record }),
      removeData,
    });
    const warnings = record && (await this.#deps.revokeRemoved?.(record));
    return { removed: true, warnings: warnings ?? [] };
  }

  switchApp(appId: string, isEnabled: boolean): { operationId: string } {
    return this.startOperation(appId, isEnabled ? 'enable' : 'disable', async () => {
      const { lifecycle } = this.#apps.requireReadyHost();
      if (!this.#apps.find(appId)) throw new AppsError('installation-changed');
      await (isEnabled ? lifecycle.enable(appId) : lifecycle.disable(appId));
      return {};
    });
  }

  startOperation(
    appId: string,
    type: AppOperationType,
    run: () => Promise<OperationResult>,
  ): { operationId: string } {
    this.#references.dropExpired();
    const host = this.#apps.host;
    return this.#operations.startOperation(appId, type, async () => {
      // Another identity has become active.
      if (this.#apps.host !== host) throw new AppsError('apps-unavailable');
      return run();
    });
  }

  /**
   * Has a window show the view of an application beside a task. The page takes the launch when it has a place for it. Returns
   * "gui" for an application that wants a page of its own, which needs no launch.
   */
  open(pageId: number, appId: string, wantedView?: string): AppOpenMode {
    const { lifecycle } = this.#apps.requireReadyHost();
    const record = this.#apps.listVisible().find((item) => item.appId === appId);
    if (!record) throw new AppsError('app-not-found');
    return this.#launches.open(pageId, lifecycle, record, wantedView);
  }

  async debug(appId: string): Promise<void> {
    await this.#apps.requireReadyHost().debug(appId);
  }

  getWindowLaunch(pageId: number): WindowLaunch | undefined {
    return this.#launches.get(pageId, this.#apps.host?.lifecycle);
  }

  acknowledgeWindowLaunch(pageId: number, requestId: string): void {
    this.#launches.acknowledge(pageId, requestId);
  }

  getOperation: AppOperations['getOperation'] = (id) => this.#operations.getOperation(id);
  cancelOperation: AppOperations['cancelOperation'] = (id) => this.#operations.cancelOperation(id);

  /** Returns the applications whose files are incomplete. */
  async listDamaged(): ReturnType<PackageLifecycle['listDamaged']> {
    if (this.#apps.readStatus() !== 'ready') return [];
    return this.#apps.requireReadyHost().lifecycle.listDamaged();
  }

  removeDamaged(target: Pick<DamagedApp, 'appId' | 'revision'>): { operationId: string } {
    return this.startOperation(target.appId, 'uninstall', async () => {
      await this.#apps.requireReadyHost().lifecycle.removeDamaged(target);
      return {};
    });
  }

  /** Checks a package that the user has chosen, and says what it is. */
  async selectPackage(file: {
    fileName: string;
    content: Uint8Array;
  }): Promise<SelectedAppPackage> {
    const assertStillAdmitted = this.#apps.assertAdmitted();
    const { packages } = this.#apps.requireReadyHost();
    const staged = await packages.stageContent(this.#caller(), file);
    assertStillAdmitted();
    const { appId } = staged.package;
    const items = this.#apps.host?.lifecycle.managementSnapshot.items ?? [];
    const findsData = !this.#apps.find(appId) && (await packages.hasData(appId));
    return describeSelected(staged, items, findsData);
  }

  /** Installs a package over the version that the user has been told about. */
  installSelected({
    token,
    appId,
    installedRevision,
  }: Pick<SelectedAppPackage, 'token' | 'appId' | 'installedRevision'>): { operationId: string } {
    const caller = this.#caller();
    return this.startOperation(appId, 'install', async () => {
      const { packages } = this.#apps.requireReadyHost();
      const replaced = this.#apps.find(appId);
      if (replaced?.revision !== installedRevision) throw new AppsError('installation-changed');
      return installSelected(packages, caller, { token, appId }, replaced);
    });
  }

  async discardSelected(token: string): Promise<void> {
    await this.#apps.host?.packages.discardStaged(this.#caller(), token);
  }

  #caller(): PackageCaller {
    return { identityKey: this.#deps.readIdentityKey() ?? '' };
  }
}
