import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { downloadManager } from '#main/lib/host-tools/runtimes/downloads/download-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError } from '#shared/errors.ts';
import type { WorkbenchOffers } from '#shared/workbenches/records.ts';
import { VadavorInstallLock } from './install/install-lock.ts';
import { trackVadavorInstallOutcome } from './install/install-outcome.ts';
import { VadavorInstallProgressHub } from './install/install-progress.ts';
import { queryVadavorInstallStatus } from './install/install-status.ts';
import { type InstallDeps, VadavorLocalInstallService } from './install/local-install-service.ts';
import { VadavorRemoteInstallService } from './install/remote-install-service.ts';
import { type FreshWorkbench, stripInstallCredentials } from './market/market-items.ts';
import { createPageRequest, WorkbenchMarketplaceService } from './market/marketplace-service.ts';
import { WorkbenchUpdateService } from './market/update-service.ts';
import { workbenchRegistry } from './registry.ts';
import { getWorkbenchRuntime } from './runtime-port.ts';
import { workbenchMarketGate } from './workbenches-flag.ts';

export interface WorkbenchServices {
  local: VadavorLocalInstallService;
  remote: VadavorRemoteInstallService;
  progress: VadavorInstallProgressHub;
  updates: WorkbenchUpdateService;
  /** Returns the offers of the market, or only those with the given ids. */
  queryEffectiveWorkbenchesByIds: (ids?: readonly string[]) => Promise<WorkbenchOffers>;
}

let services: WorkbenchServices | undefined;

/** Returns what windows need to show, install and remove packages. The first call starts to look for updates. */
export function getWorkbenchServices(): WorkbenchServices {
  return (services ??= createWorkbenchServices());
}

function createWorkbenchServices(): WorkbenchServices {
  const log = createCategoryLogger('WorkbenchInstall');
  const market = new WorkbenchMarketplaceService({
    requestPage: createPageRequest(),
    log: createCategoryLogger('WorkbenchMarket'),
  });
  const progress = new VadavorInstallProgressHub(log);
  const deps: InstallDeps = {
    registry: workbenchRegistry,
    getRuntime: getWorkbenchRuntime,
    lock: new VadavorInstallLock(log),
    hub: progress,
    track: trackVadavorInstallOutcome,
    log,
  };
  const updates = new WorkbenchUpdateService({
    accounts: getAuthManagerV2(),
    registry: workbenchRegistry,
    readCached: () => market.readCacheOnly(),
    queryStatus: (requests) => queryVadavorInstallStatus(requests, workbenchRegistry),
  });
  updates.start();
  const local = new VadavorLocalInstallService(deps);
  const findRelease = (vadavorId: string) => findOffer(market, vadavorId);
  return {
    local,
    progress,
    updates,
    remote: new VadavorRemoteInstallService({
      ...deps,
      local,
      downloads: downloadManager,
      findRelease,
    }),
    queryEffectiveWorkbenchesByIds: (ids) => queryOffers(market, updates, ids),
  };
}

async function queryOffers(
  market: WorkbenchMarketplaceService,
  updates: WorkbenchUpdateService,
  ids?: readonly string[],
): Promise<WorkbenchOffers> {
  if (!workbenchMarketGate.get()) return { status: 'unavailable', workbenches: [] };
  const scope = requireChatIdentityScope();
  const { epoch } = updates;
  await workbenchRegistry.init();
  const checkedIds = ids ?? workbenchRegistry.list().map(({ manifest }) => manifest.id);
  const isDue = checkedIds.length === 0 || checkedIds.some((id) => updates.isDue(id));
  const answer = isDue ? await market.refresh() : market.readCacheOnly();
  const { status } = answer;
  if (answer.status === 'fresh') {
    await updates.applyFreshResult(scope, epoch, checkedIds, answer.workbenches);
  } else if (answer.failure) {
    updates.recordFailure(checkedIds, answer.failure.retryAfterMs);
  }
  const wanted = answer.workbenches.filter(({ id }) => !ids || ids.includes(id));
  return {
    status,
    workbenches: wanted.map((item) => {
      const { allowedOrigins: _origins, ...shown } = stripInstallCredentials(item);
      return { ...shown, installable: item.installable };
    }),
  };
}

async function findOffer(
  market: WorkbenchMarketplaceService,
  vadavorId: string,
): Promise<FreshWorkbench> {
  const answer = await market.refresh();
  if (answer.status !== 'fresh') {
    const isSignedOut = answer.failure?.reason === 'unauthorized';
    throw new CodedError(
      isSignedOut ? 'VADAVOR_PREVIEW_ACCOUNT_REQUIRED' : 'VADAVOR_MARKET_IDENTITY_UNVERIFIED',
    );
  }
  const offer = answer.workbenches.find(({ id }) => id === vadavorId);
  if (offer?.installable) return offer;
  throw new CodedError('VADAVOR_MARKET_IDENTITY_UNVERIFIED');
}
