import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { verifyPackageOrigin } from '../../packages/signatures/device-origin.ts';
import { getAppMarkets } from '../market-sources.ts';
import { getNkappAdmission } from '../platform-gate.ts';
import { readNkappAutoUpdatePolicy } from '../update-policy.ts';
import {
  AppAutoUpdater,
  type AutoUpdateContext,
  classifyAutoUpdateFailure,
  type UpdateBaseline,
} from './auto-updater.ts';
import { AppUpdateGroup, type AutoUpdateTarget } from './update-group.ts';

const startupBudgetMs = 8000;

interface UpdatableApp extends UpdateBaseline {
  /** Set if the application comes from another source than the marketplace. */
  readonly installationSource?: object;
}

interface AutoUpdateHost {
  /** Returns the installed applications. */
  readonly readInstalled: () => readonly UpdatableApp[];
  readonly assertRuntimeCompatibility: (rawManifest: unknown) => void;
}

export interface AppAutoUpdates {
  bind(target: Pick<AutoUpdateTarget<unknown>, 'directory'>): Dispose;
  /** Installs the updates that were downloaded earlier. Call it before any application starts. */
  applyStartupUpdates<Result>(target: AutoUpdateTarget<Result>): Promise<Result[]>;
}

/** Keeps the applications of the active identity up to date. Returns undefined if the product does not want that. */
export function startAppAutoUpdates(host: AutoUpdateHost): AppAutoUpdates | undefined {
  const policy = AppProfile.policy.nkappAutoUpdate();
  if (!policy.enabled) return undefined;
  const logger = createCategoryLogger('AppUpdates');
  const integrated = new Set(AppProfile.policy.mutableHostIntegrationAppIds());
  const createGroup = (
    isManaged: (app: UpdatableApp) => boolean,
    readSource: () => Pick<AutoUpdateContext, 'source' | 'downloader' | 'sourceId'>,
  ): AppUpdateGroup => {
    const readInstalled = () => host.readInstalled().filter(isManaged);
    const updater = new AppAutoUpdater(
      {
        readContext: () => readContext(readSource()),
        readPolicy: readNkappAutoUpdatePolicy,
        readInstalled,
        assertRuntimeCompatibility: host.assertRuntimeCompatibility,
        logger,
      },
      {
        intervalMs: policy.intervalMs,
        initialDelayMs: policy.startupDelayMs,
        candidateTtlMs: policy.maxCandidateAgeMs,
      },
    );
    return new AppUpdateGroup({ updater, readInstalled, verifyOrigin: verifyPackageOrigin });
  };
  const groups = [
    createGroup(
      ({ appId, installationSource }) => !installationSource && !integrated.has(appId),
      () => {
        const { release, package: downloader } = getAppMarkets().getMarketSources();
        return { source: release, downloader, sourceId: 'marketplace' };
      },
    ),
  ];
  if (integrated.size > 0) {
    if (getAppMarkets().readOfficialAppUpdateSource()) {
      const readSource = () => {
        const official = getAppMarkets().readOfficialAppUpdateSource();
        if (official) return official;
        throw new Error('official-source-unavailable');
      };
      groups.push(createGroup(({ appId }) => integrated.has(appId), readSource));
    } else {
      const reason = 'official-source-unavailable';
      const message = 'NKAPP host integration update inactive';
      logger.info(message, { phase: 'configure', reason });
    }
  }
  return {
    bind(target) {
      const bound = groups.map((group) => group.bind(target));
      return () => disposeAll(bound);
    },
    async applyStartupUpdates(target) {
      const deadline = Date.now() + startupBudgetMs;
      const results = await Promise.all(
        groups.map((group) =>
          group.applyStartupUpdates(target, deadline).catch((error: unknown) => {
            logger.info('NKAPP automatic update startup deferred', {
              phase: 'startup',
              reason: 'group-unavailable',
              failure: classifyAutoUpdateFailure(error).reason,
            });
            return [];
          }),
        ),
      );
      return results.flat();
    },
  };
}

function readContext(
  source: Pick<AutoUpdateContext, 'source' | 'downloader' | 'sourceId'>,
): AutoUpdateContext {
  const scope = getChatIdentityScope();
  const { state, generation } = getNkappAdmission().read();
  return {
    ...source,
    enabled: state !== 'disabled',
    ready: scope !== undefined,
    admissionEnabled: state === 'enabled',
    ...(scope && { identityKey: scope.identityKey, identityGeneration: scope.activationId }),
    sourceRevision: `${source.sourceId ?? ''}#${generation}`,
  };
}
