import type { InstalledAppEntry } from '#shared/apps/views.ts';
import { createInstallationRevision } from '../../constants.ts';
import type { OriginVerification } from '../signatures/origin-verification.ts';
import type { InstallationRecord } from '../store/installation-record.ts';
import type { LaunchFailure } from './compatibility.ts';

/** An installed application as windows know it, with what only the host needs. */
export interface InstalledCatalogEntry extends InstalledAppEntry {
  readonly description?: string;
  readonly author?: string;
  /** Set if the application has a place beside conversations. */
  readonly workbench?: { readonly contributionId: 'main'; readonly viewId?: string };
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
  const installationRevision = createInstallationRevision(operationId);
  const views = (capabilities.views ?? []).map(({ id, title }) => ({
    viewId: id,
    title,
    mainSession: 'none' as const,
    runtimeRevision: installationRevision,
  }));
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
    installationRevision,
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
  readonly isFromFile?: boolean;
  readonly originVerification?: OriginVerification;
  readonly canReplace: boolean;
  readonly canUninstall: boolean;
  readonly launch: {
    readonly status: 'ready' | 'pending' | 'unavailable';
    readonly reason?: LaunchFailure['reason'] | 'pending' | 'disabled' | 'no-entry';
  };
  readonly archiveSha256: string;
  readonly operationId: string;
  readonly permissions: readonly string[];
  readonly views: InstalledCatalogEntry['views'];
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
  const { installedAt, installationSource, isFromFile, originVerification } = record;
  const { archiveSha256, operationId } = record;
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
    ...(isFromFile && { isFromFile }),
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
  { enabled, available, views }: InstalledCatalogEntry,
  failure: LaunchFailure | undefined,
): ManagementItem['launch'] {
  if (failure) return { status: 'unavailable', reason: failure.reason };
  if (!enabled) return { status: 'unavailable', reason: 'disabled' };
  if (!available) return { status: 'pending', reason: 'pending' };
  return views.length > 0 ? { status: 'ready' } : { status: 'unavailable', reason: 'no-entry' };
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
