import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { getLanguage } from '#main/lib/desktop/language.ts';
import type { AppAccess } from '#shared/apps/access.ts';
import { type NamedApp, nameOfApp } from '#shared/apps/app-name.ts';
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
import { APP_MANAGER_ID } from '../constants.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type {
  NkappPackageManagementService,
  PackageCaller,
  PackageLifecycle,
  StagedPackage,
} from '../packages/management/package-management.ts';
import type { DamagedApp, InstallCandidate } from '../packages/store/package-manager.ts';
import { AppOperations, type OperationResult } from './app-operations.ts';
import type {
  AppCatalogSource,
  AppPackageDownloader,
  AppRelease,
  MarketDetail,
  MarketPage,
} from './marketplace-source.ts';
import type { MarketSources } from './market-sources.ts';
import type { NkappAdmission } from './platform-gate.ts';
import { AppsError } from './public-error.ts';
import { assertOfferable, isUpgrade, NkappUpdateService } from './update-service.ts';

const referenceTtlMs = 15 * 60_000;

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

/** Binds a later installation to the release that the user has seen. */
interface ReleaseReference {
  readonly packages: NkappPackageManagementService;
  readonly downloader: AppPackageDownloader;
  readonly appId: string;
  readonly release: AppRelease;
  /** The installation for which the release was offered, by its operation. */
  readonly replaces: string | undefined;
  readonly expiresAt: number;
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

/** A view that a window is about to show. */
interface WindowLaunch {
  readonly requestId: string;
  readonly target: {
    readonly type: 'app';
    readonly entry: { readonly appId: string; readonly viewId: string; readonly title: string };
  };
}

type ReleaseAnswer =
  | { readonly status: 'available'; readonly release: OfferedRelease }
  | {
      readonly status: 'unavailable';
      readonly reason: string;
      readonly compatibilityReason?: string;
    };

interface InstallRequest {
  readonly appId: string;
  readonly version: string;
  readonly archiveSha256: string;
  readonly archive: Uint8Array;
  readonly nkappRawMeta: Readonly<Record<string, unknown>>;
  readonly toolPageServers?: readonly string[];
  /** The installation that is replaced. */
  readonly previous?: Pick<ManagementItem, 'installationId' | 'archiveSha256' | 'operationId'>;
}

/** Lists the installed applications and those on offer, and carries out what the user does with them. */
export class AppsService {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #operations: AppOperations;
  readonly #updates: NkappUpdateService;
  readonly #references = new Map<string, ReleaseReference>();
  /** By the page of the window. */
  readonly #launches = new Map<number, WindowLaunch & Pick<AppsHost, 'lifecycle'>>();
  readonly #changed = new Emitter();

  /** Fires when an application or an operation changes. */
  readonly onChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    const { readIdentityKey, readSources, log, now = Date.now } = deps;
    this.#now = now;
    const onChanged = (): void => this.#changed.emit();
    const assertAdmitted = (): (() => void) => this.#assertAdmitted();
    this.#operations = new AppOperations({ assertAdmitted, readIdentityKey, now, onChanged, log });
    this.#updates = new NkappUpdateService({
      readInstalled: () => this.#listUpdatable(),
      readSource: () => readSources().release,
      assertRuntimeCompatibility: (manifest) =>
        this.#requireHost().assertRuntimeCompatibility(manifest),
      now,
      onFound: onChanged,
      log,
    });
  }

  /** Drops what depends on the earlier state of the installed applications. */
  readonly handleHostChange = (): void => {
    // The installed applications may still be read. What the user has chosen meanwhile is installed after that.
    const packages = this.#deps.readHost()?.packages;
    this.#updates.clear();
    for (const [id, reference] of this.#references) {
      if (reference.packages !== packages) this.#references.delete(id);
    }
    this.#changed.emit();
  };

  listInstalled(): {
    status: AppsStatus;
    items: readonly (InstalledAppItem & { availableVersion?: string })[];
  } {
    const status = this.#readStatus();
    if (status !== 'ready' && status !== 'pending') return { status, items: [] };
    if (status === 'ready') void this.#updates.checkIfDue();
    const items = this.#listVisible().map((record) => {
      const availableVersion = this.#updates.getCached(record)?.version;
      return { ...toItem(record), ...(availableVersion !== undefined && { availableVersion }) };
    });
    return { status, items };
  }

  async listMarket(request: Parameters<AppCatalogSource['list']>[0]): Promise<MarketPage> {
    const assertStillAdmitted = this.#assertAdmitted();
    const page = await this.#deps.readSources().catalog.list(request);
    assertStillAdmitted();
    return page;
  }

  async getDetail(appId: string): Promise<AppDetail> {
    const assertStillAdmitted = this.#assertAdmitted();
    const host = this.#deps.readHost();
    const status = this.#readStatus();
    const record = this.#find(appId);
    if (isInternal(appId, host) || isHidden(record)) throw new AppsError('app-not-found');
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
    const assertStillAdmitted = this.#assertAdmitted();
    if (isInternal(appId, this.#deps.readHost())) throw new AppsError('app-not-found');
    const record = this.#find(appId);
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
    this.#dropExpiredReferences();
    const { version, nkappRawMeta, toolPageServers, sizeBytes, notes } = release;
    assertOfferable(appId, release);
    const host = this.#requireHost();
    host.assertRuntimeCompatibility(nkappRawMeta);
    const packageRef = randomUUID();
    this.#references.set(packageRef, {
      packages: host.packages,
      downloader: this.#deps.readSources().package,
      appId,
      release: structuredClone(release),
      replaces: this.#find(appId)?.operationId,
      expiresAt: this.#now() + referenceTtlMs,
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
    const shown = this.#find(appId);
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
    this.#dropExpiredReferences();
    const reference = this.#references.get(packageRef);
    if (reference?.appId !== appId) throw new AppsError('release-expired');
    const { packages, downloader, release, replaces } = reference;
    if (previous && previous.operationId !== replaces) throw new AppsError('installation-changed');
    const archive = await downloader.download(appId, release);
    // The identity, and with it the place of installation, may have changed during the download.
    if (this.#requireHost().packages !== packages) throw new AppsError('install-expired');
    const { version, archiveSha256, nkappRawMeta, toolPageServers } = release;
    const result = await this.getPackagePort(packages).install({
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
    const { packages } = this.#requireReadyHost();
    const record = this.#find(appId);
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
      const { lifecycle } = this.#requireReadyHost();
      if (!this.#find(appId)) throw new AppsError('installation-changed');
      await (isEnabled ? lifecycle.enable(appId) : lifecycle.disable(appId));
      return {};
    });
  }

  startOperation(
    appId: string,
    type: AppOperationType,
    run: () => Promise<OperationResult>,
  ): { operationId: string } {
    this.#dropExpiredReferences();
    const host = this.#deps.readHost();
    return this.#operations.startOperation(appId, type, async () => {
      // Another identity has become active.
      if (this.#deps.readHost() !== host) throw new AppsError('apps-unavailable');
      return run();
    });
  }

  /**
   * Has a window show the view of an application beside a task. The page takes the launch when it has a place for it. Returns
   * "gui" for an application that wants a page of its own, which needs no launch.
   */
  open(pageId: number, appId: string, wantedView?: string): AppOpenMode {
    const { lifecycle } = this.#requireReadyHost();
    const record = this.#listVisible().find((item) => item.appId === appId);
    if (!record) throw new AppsError('app-not-found');
    const { launch, views, defaultView, presentation } = record;
    const wanted = wantedView ?? defaultView;
    const view = views.find(({ viewId }) => viewId === wanted) ?? views[0];
    if (launch.status !== 'ready' || !view) throw new AppsError('apps-unavailable');
    if (wantedView === undefined && presentation?.defaultOpenMode === 'gui') return 'gui';
    const { viewId, title } = view;
    const target = { type: 'app', entry: { appId, viewId, title } } as const;
    this.#launches.set(pageId, { lifecycle, requestId: randomUUID(), target });
    return 'desk';
  }

  async debug(appId: string): Promise<void> {
    await this.#requireReadyHost().debug(appId);
  }

  /** Returns what a window has to show, until its page says that it has done so. */
  getWindowLaunch(pageId: number): WindowLaunch | undefined {
    const launch = this.#launches.get(pageId);
    if (!launch || launch.lifecycle !== this.#deps.readHost()?.lifecycle) return undefined;
    const { requestId, target } = launch;
    return { requestId, target };
  }

  acknowledgeWindowLaunch(pageId: number, requestId: string): void {
    if (this.#launches.get(pageId)?.requestId === requestId) this.#launches.delete(pageId);
  }

  getOperation: AppOperations['getOperation'] = (id) => this.#operations.getOperation(id);
  cancelOperation: AppOperations['cancelOperation'] = (id) => this.#operations.cancelOperation(id);

  /** Returns the applications whose files are incomplete. */
  async listDamaged(): ReturnType<PackageLifecycle['listDamaged']> {
    if (this.#readStatus() !== 'ready') return [];
    return this.#requireReadyHost().lifecycle.listDamaged();
  }

  removeDamaged(target: Pick<DamagedApp, 'appId' | 'revision'>): { operationId: string } {
    return this.startOperation(target.appId, 'uninstall', async () => {
      await this.#requireReadyHost().lifecycle.removeDamaged(target);
      return {};
    });
  }

  /** Checks a package that the user has chosen, and says what it is. */
  async selectPackage(file: {
    fileName: string;
    content: Uint8Array;
  }): Promise<SelectedAppPackage> {
    const assertStillAdmitted = this.#assertAdmitted();
    const { packages } = this.#requireReadyHost();
    const staged = await packages.stageContent(this.#caller(), file);
    assertStillAdmitted();
    const { appId, version } = staged.package;
    const { inspection, originVerification } = staged;
    const installed = this.#find(appId);
    const name = readableName(inspection.manifest);
    const items = this.#deps.readHost()?.lifecycle.managementSnapshot.items ?? [];
    const hasNamesake = items.some((app) => app.appId !== appId && readableName(app) === name);
    const findsData = !installed && (await packages.hasData(appId));
    return {
      token: staged.token,
      archiveSha256: staged.archiveSha256,
      appId,
      version,
      manifest: inspection.rawManifest,
      toolPageServers: inspection.toolPageServers,
      originVerification,
      ...(findsData && { findsData }),
      ...(hasNamesake && { hasNamesake }),
      ...(installed && {
        installedVersion: installed.version,
        installedName: nameOfApp(installed, getLanguage()),
        installedRevision: installed.revision,
        replacesOfficial:
          installed.originVerification?.origin === 'official' &&
          originVerification.origin !== 'official',
      }),
    };
  }

  /** Installs a package over the version that the user has been told about. */
  installSelected({
    token,
    appId,
    installedRevision,
  }: Pick<SelectedAppPackage, 'token' | 'appId' | 'installedRevision'>): { operationId: string } {
    const caller = this.#caller();
    return this.startOperation(appId, 'install', async () => {
      const { packages } = this.#requireReadyHost();
      const replaced = this.#find(appId);
      if (replaced?.revision !== installedRevision) throw new AppsError('installation-changed');
      return packages.installStaged(caller, {
        token,
        channel: 'local',
        conflictStrategy: 'replace',
        beforeCommit: ({ inspection, previous }) => {
          if (inspection.manifest.id !== appId) throw new AppsError('release-changed');
          if (previous?.operationId === replaced?.operationId) return;
          throw new AppsError('installation-changed');
        },
      });
    });
  }

  async discardSelected(token: string): Promise<void> {
    await this.#deps.readHost()?.packages.discardStaged(this.#caller(), token);
  }

  /** Returns what the marketplace installs with. */
  getPackagePort(packages: NkappPackageManagementService) {
    return {
      install: async (request: InstallRequest): Promise<OperationResult> => {
        const caller = this.#caller();
        const { appId, archive, previous } = request;
        const file = { fileName: `${appId}.nkapp`, content: archive };
        const staged = await packages.stageContent(caller, file);
        try {
          assertSamePackage(staged, request);
          return await packages.installStaged(caller, {
            token: staged.token,
            channel: 'market',
            conflictStrategy: previous ? 'replace' : 'abort',
            beforeCommit: (candidate) => assertHostInstallExpectation(candidate, request),
          });
        } catch (error) {
          await packages.discardStaged(caller, staged.token).catch(() => {});
          throw error;
        }
      },
    };
  }

  #caller(): PackageCaller {
    return { identityKey: this.#deps.readIdentityKey() ?? '' };
  }

  #assertAdmitted(): () => void {
    const { admission } = this.#deps;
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

  #readStatus(): AppsStatus {
    const { state, userAppsEnabled } = this.#deps.admission.read();
    if (state === 'undecided') return 'undecided';
    if (!userAppsEnabled) return 'disabled';
    const status = this.#deps.readHost()?.lifecycle.managementSnapshot.status ?? 'pending';
    return status === 'unsupported' ? 'disabled' : status;
  }

  #requireHost(): AppsHost {
    const host = this.#deps.readHost();
    if (host) return host;
    throw new AppsError('apps-unavailable');
  }

  #requireReadyHost(): AppsHost {
    const host = this.#requireHost();
    if (host.lifecycle.managementSnapshot.status === 'ready') return host;
    throw new AppsError('apps-unavailable');
  }

  #listVisible(): readonly ManagementItem[] {
    const host = this.#deps.readHost();
    const items = host?.lifecycle.managementSnapshot.items ?? [];
    return items.filter((record) => !isInternal(record.appId, host) && !isHidden(record));
  }

  #listUpdatable(): readonly ManagementItem[] {
    return this.#listVisible().filter(
      ({ installationSource, canReplace }) => !installationSource && canReplace,
    );
  }

  #find(appId: string): ManagementItem | undefined {
    const items = this.#deps.readHost()?.lifecycle.managementSnapshot.items;
    return items?.find((record) => record.appId === appId);
  }

  #dropExpiredReferences(): void {
    const now = this.#now();
    for (const [id, { expiresAt }] of this.#references) {
      if (expiresAt <= now) this.#references.delete(id);
    }
  }
}

function isInternal(appId: string, host: AppsHost | undefined): boolean {
  return appId === APP_MANAGER_ID || host?.isHostIntegrationApp?.(appId) === true;
}

function isHidden(record: Pick<ManagementItem, 'presentation'> | undefined): boolean {
  return record?.presentation?.hidden === true;
}

/** Returns what users take for the same name. */
function readableName(app: NamedApp): string {
  return nameOfApp(app, getLanguage())
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll(/\s+/g, ' ')
    .trim();
}

/** Returns what pages learn about an installed application. */
function toItem({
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

function assertSamePackage(staged: StagedPackage, request: InstallRequest): void {
  const { appId, version } = staged.package;
  const isSame =
    appId === request.appId &&
    version === request.version &&
    staged.archiveSha256 === request.archiveSha256;
  if (!isSame) throw new AppsError('release-changed');
}

/** Throws unless the package is the offered release and replaces exactly the expected installation. */
function assertHostInstallExpectation(
  { inspection, previous: replaced }: InstallCandidate,
  { appId, version, archiveSha256, nkappRawMeta, toolPageServers = [], previous }: InstallRequest,
): void {
  const { manifest, rawManifest } = inspection;
  // The user has agreed to the servers that the marketplace has named.
  const isWithinConsent = inspection.toolPageServers.every((name) =>
    toolPageServers.includes(name),
  );
  const isOffered =
    manifest.id === appId &&
    manifest.version === version &&
    inspection.archiveSha256 === archiveSha256 &&
    isDeepStrictEqual(rawManifest, nkappRawMeta) &&
    isWithinConsent;
  if (!isOffered) throw new AppsError('release-changed');
  const isExpected =
    replaced?.installationId === previous?.installationId &&
    replaced?.archiveSha256 === previous?.archiveSha256 &&
    replaced?.operationId === previous?.operationId;
  if (!isExpected) throw new AppsError('installation-changed');
}
