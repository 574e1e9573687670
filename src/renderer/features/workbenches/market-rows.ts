import {
  type DeskContribution,
  findDeskContribution,
} from '#renderer/platform/app-views/module-state.ts';
import type { AppCatalogSnapshot, InstalledAppEntry } from '#shared/apps/views.ts';
import type {
  InstalledWorkbench,
  OfferedWorkbench,
  WorkbenchInstallProgress,
  WorkbenchOffers,
  WorkbenchUpdate,
} from '#shared/workbenches/records.ts';

export interface MarketRow {
  readonly id: string;
  readonly remote: OfferedWorkbench;
  readonly installed: InstalledWorkbench | undefined;
  readonly state: 'installing' | 'update-available' | 'installed' | 'available';
  /** The installation or update that is under way. */
  readonly operation: WorkbenchInstallProgress | undefined;
  readonly canInstall: boolean;
  readonly canUpdate: boolean;
  readonly canUse: boolean;
}

interface MarketFacts {
  readonly installed: readonly InstalledWorkbench[];
  readonly offers: WorkbenchOffers;
  readonly updates: readonly WorkbenchUpdate[];
  /** The running operations, by the id of their workbench. */
  readonly operations: ReadonlyMap<string, WorkbenchInstallProgress>;
}

/** Says for each offer of the market what the user can do with it. */
export function deriveMarketRows({
  installed: packages,
  offers,
  updates,
  operations,
}: MarketFacts): MarketRow[] {
  return offers.workbenches.map((remote) => {
    const { id, version } = remote;
    const installed = packages.find(({ manifest }) => manifest.id === id);
    const operation = operations.get(id);
    // The fact may be older than the last installation.
    const hasUpdate = updates.some(
      (update) =>
        update.id === id &&
        update.installedVersion === installed?.manifest.version &&
        update.availableVersion === version,
    );
    const idle = hasUpdate ? 'update-available' : installed ? 'installed' : 'available';
    const state = operation ? 'installing' : idle;
    const isOnOffer = offers.status === 'fresh' && remote.installable;
    return {
      id,
      remote,
      installed,
      state,
      operation,
      canInstall: isOnOffer && state === 'available',
      canUpdate: isOnOffer && state === 'update-available',
      canUse: installed?.enabled === true,
    };
  });
}

interface EntryBase {
  readonly key: string;
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly version: string | undefined;
  readonly enabled: boolean;
  readonly available: boolean;
}

/** Something that stands beside a task: a workbench package, or a part of an installed application. */
export type InstalledEntry = EntryBase &
  (
    | { readonly kind: 'vadavor'; readonly source: InstalledWorkbench }
    | {
        readonly kind: 'desk-component';
        readonly source: InstalledAppEntry;
        readonly contribution: DeskContribution;
      }
  );

interface Names {
  readonly localized: (english: string | undefined, chinese: string | undefined) => string;
  readonly nameOfApp: (app: InstalledAppEntry) => string;
}

/** Lists the workbench packages, and after them what applications place beside tasks. */
export function listInstalledEntries(
  packages: readonly InstalledWorkbench[],
  catalog: AppCatalogSnapshot<InstalledAppEntry>,
  { localized, nameOfApp }: Names,
): InstalledEntry[] {
  const own = packages.map((source): InstalledEntry => {
    const { id, name, nameZh, description, descriptionZh, version } = source.manifest;
    return {
      key: `vadavor:${id}`,
      id,
      kind: 'vadavor',
      name: localized(name, nameZh),
      description: localized(description, descriptionZh),
      version,
      enabled: source.enabled,
      available: true,
      source,
    };
  });
  const ofApps = catalog.entries.flatMap((source): InstalledEntry[] => {
    const { appId: id, installationRevision: revision, version, enabled, workbench } = source;
    const contribution = findDeskContribution({ ...source, revision }, catalog);
    // Parts of the product are not for users to open.
    if (source.hostIntegration || source.presentation?.hidden) return [];
    if (!workbench || !contribution) return [];
    return [
      {
        key: `nkapp:${id}:${workbench.contributionId}`,
        id,
        kind: 'desk-component',
        name: nameOfApp(source),
        description: '',
        version,
        enabled,
        available: enabled,
        source,
        contribution,
      },
    ];
  });
  return [...own, ...ofApps];
}
