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
