import type { AppPresentation } from '#shared/apps/manifest.ts';
import type { LocalizedText } from '#shared/apps/structure.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createInstallationRevision } from '../../constants.ts';
import type { OriginVerification } from '../signatures/origin-verification.ts';
import type { InstallationRecord } from '../store/installation-record.ts';
import type { LaunchFailure } from './compatibility.ts';

export type CatalogStatus = 'unsupported' | 'pending' | 'ready';

/** A published list that others follow. One that is unsupported stays so. */
export class AppCatalog<Entry> {
  #snapshot: { readonly status: CatalogStatus; readonly entries: readonly Entry[] };
  readonly #changed: Emitter<void>;

  constructor(log: Pick<CategoryLogger, 'warn'>, status: CatalogStatus = 'pending') {
    this.#snapshot = Object.freeze({ status, entries: Object.freeze([]) });
    this.#changed = new Emitter((error) => {
      log.warn('A listener of the application catalog has failed', { error });
    });
  }

  read(): { readonly status: CatalogStatus; readonly entries: readonly Entry[] } {
    return this.#snapshot;
  }

  subscribe(listener: () => void): Dispose {
    return this.#changed.on(listener);
  }

  publish(entries: readonly Entry[], status: 'pending' | 'ready' = 'ready'): void {
    if (this.#snapshot.status === 'unsupported') return;
    this.#snapshot = Object.freeze({ status, entries: Object.freeze([...entries]) });
    this.#changed.emit();
  }

  markPending(): void {
    this.publish([], 'pending');
  }
}

interface CatalogView {
  readonly viewId: string;
  readonly title: string;
}

/** What the windows know about an installed application. */
export interface InstalledCatalogEntry {
  readonly appId: string;
  readonly installationId: string;
  readonly installationRevision: string;
  readonly name: string;
  readonly displayName?: LocalizedText;
  readonly version: string;
  readonly description?: string;
  readonly author?: string;
  readonly enabled: boolean;
  /** True if the application can be used now. */
  readonly available: boolean;
  readonly views: readonly CatalogView[];
  readonly sidebarViewIds: readonly string[];
  /** Set if the application has a place beside conversations. */
  readonly workbench?: { readonly contributionId: 'main'; readonly viewId?: string };
  readonly presentation?: AppPresentation;
  readonly hostIntegration?: true;
}

interface EntryState {
  readonly isEnabled: boolean;
  /** True if the host knows the application, with its tools and views. */
  readonly isProjected: boolean;
  readonly isHostIntegration: boolean;
}

export function buildInstalledCatalogEntry(
  { appId, installationId, operationId, name, version, manifest }: InstallationRecord,
  { isEnabled, isProjected, isHostIntegration }: EntryState,
): InstalledCatalogEntry {
  const { displayName, description, author, capabilities, entrypoints, presentation } = manifest;
  const views = listViews(manifest);
  const hasView = (id: string | undefined): id is string =>
    views.some(({ viewId }) => viewId === id);
  const { desk } = capabilities;
  const workbench: InstalledCatalogEntry['workbench'] =
    desk && (desk.view === undefined || hasView(desk.view))
      ? { contributionId: 'main', ...(desk.view !== undefined && { viewId: desk.view }) }
      : undefined;
  return Object.freeze({
    appId,
    installationId,
    installationRevision: createInstallationRevision(operationId),
    name,
    ...(displayName && { displayName }),
    version,
    ...(description !== undefined && { description }),
    ...(author !== undefined && { author }),
    enabled: isEnabled,
    available: isEnabled && isProjected,
    views,
    sidebarViewIds: hasView(entrypoints?.primaryView) ? [entrypoints.primaryView] : [],
    ...(workbench && { workbench }),
    ...(presentation && { presentation }),
    ...(isHostIntegration && { hostIntegration: true }),
  });
}

function listViews({ capabilities }: InstallationRecord['manifest']): readonly CatalogView[] {
  return (capabilities.views ?? []).map(({ id, title }) => ({ viewId: id, title }));
}

/** Tests whether users open the application themselves. */
export function admitsUserEntry({ presentation }: Pick<InstalledCatalogEntry, 'presentation'>) {
  return presentation?.hidden !== true;
}

/** What connectors learn about an installed application. */
export interface ConnectorApplication {
  readonly appId: string;
  readonly installationId: string;
  readonly enabled: boolean;
  readonly usageOrigin: 'builtin' | 'installed';
  readonly publicExposure?: false;
}

/** A view in the sidebar. */
export interface SidebarCatalogEntry {
  readonly appId: string;
  readonly viewId: string;
  readonly installationRevision: string;
  readonly name: string;
  readonly displayName?: LocalizedText;
}

/** An installed application as the user manages it. */
export interface ManagementItem extends Pick<
  InstalledCatalogEntry,
  | 'appId'
  | 'installationId'
  | 'name'
  | 'displayName'
  | 'version'
  | 'description'
  | 'author'
  | 'enabled'
  | 'presentation'
> {
  readonly revision: string;
  readonly installedAt?: string;
  readonly iconUrl?: string;
  readonly installationSource?: InstallationRecord['installationSource'];
  readonly originVerification?: OriginVerification;
  readonly canReplace: boolean;
  readonly canUninstall: boolean;
  readonly launch: {
    readonly status: 'ready' | 'pending' | 'unavailable';
    readonly reason?: LaunchFailure['reason'] | 'pending' | 'disabled';
  };
  readonly archiveSha256: string;
  readonly operationId: string;
  readonly permissions: readonly string[];
  readonly views: readonly CatalogView[];
  readonly defaultView?: string;
  readonly deskContribution?: InstalledCatalogEntry['workbench'];
}

interface ManagementState {
  readonly isProtected: boolean;
  readonly iconUrl: string | undefined;
  readonly failure: LaunchFailure | undefined;
}

export function buildManagementItem(
  record: InstallationRecord,
  entry: InstalledCatalogEntry,
  { isProtected, iconUrl, failure }: ManagementState,
): ManagementItem {
  const { appId, installationId, name, displayName, version, description, author } = entry;
  const { installedAt, installationSource, originVerification, archiveSha256, operationId } =
    record;
  const [defaultView] = entry.sidebarViewIds;
  return Object.freeze({
    appId,
    installationId,
    revision: entry.installationRevision,
    name,
    ...(displayName && { displayName }),
    version,
    ...(description !== undefined && { description }),
    ...(author !== undefined && { author }),
    ...(installedAt !== undefined && { installedAt }),
    ...(iconUrl !== undefined && { iconUrl }),
    ...(installationSource && { installationSource }),
    ...(originVerification && { originVerification }),
    ...(entry.presentation && { presentation: entry.presentation }),
    enabled: entry.enabled,
    canReplace: !isProtected,
    canUninstall: !isProtected,
    launch: describeLaunch(entry, failure),
    archiveSha256,
    operationId,
    permissions: record.manifest.permissions,
    views: entry.views,
    ...(defaultView !== undefined && { defaultView }),
    ...(entry.workbench && { deskContribution: entry.workbench }),
  });
}

function describeLaunch(
  { enabled, available }: InstalledCatalogEntry,
  failure: LaunchFailure | undefined,
): ManagementItem['launch'] {
  if (failure) return { status: 'unavailable', reason: failure.reason };
  if (!enabled) return { status: 'unavailable', reason: 'disabled' };
  return available ? { status: 'ready' } : { status: 'pending', reason: 'pending' };
}

/** Returns the item as it is shown while the host is not ready. */
export function toPendingItem({
  defaultView: _defaultView,
  deskContribution: _deskContribution,
  ...item
}: ManagementItem): ManagementItem {
  const isUnavailable = item.launch.status === 'unavailable';
  const launch = isUnavailable ? item.launch : ({ status: 'pending', reason: 'pending' } as const);
  return Object.freeze({ ...item, views: [], launch });
}
