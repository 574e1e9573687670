import type { DeskContribution } from '#renderer/platform/app-views/module-state.ts';
import type { OfferedRelease } from '#shared/apps/installed-apps.ts';
import type { AppCatalogSnapshot, InstalledAppEntry } from '#shared/apps/views.ts';
import { errorMessage } from '#shared/errors.ts';
import { canonicalJson, isRecord } from '#shared/json.ts';
import type {
  AppTargetBinding,
  AppTargetProvider,
} from '#renderer/platform/app-targets/target-resolver.ts';

export const nkappTargetType = 'nkapp';

/** An application on offer, with the release that the user has read about. */
export interface OfferedApp {
  readonly appId: string;
  readonly name: string;
  readonly publisher?: string;
  readonly release: OfferedRelease;
}

type QueriedRelease =
  | { readonly status: 'available'; readonly release: OfferedRelease }
  | { readonly status: 'unavailable' };

export interface NkappOperations {
  readonly readCatalog: () => Promise<AppCatalogSnapshot<InstalledAppEntry>>;
  readonly nameOf: (app: InstalledAppEntry) => string;
  /** Returns undefined if the market does not have the application. Throws if the market cannot tell. */
  readonly queryMarket: (
    appId: string,
  ) => Promise<{ readonly name: string; readonly publisher?: string } | undefined>;
  readonly queryRelease: (appId: string) => Promise<QueriedRelease>;
  readonly install: (appId: string, release: OfferedRelease) => Promise<void>;
  readonly enable: (appId: string) => Promise<void>;
  readonly findDeskContribution: (appId: string) => Promise<DeskContribution | undefined>;
}

/** Finds applications among the installed ones and in the market. */
export function createNkappTargetProvider(operations: NkappOperations): AppTargetProvider {
  return {
    type: nkappTargetType,
    async resolve(appId) {
      const { status, entries } = await readCatalog(operations);
      if (status === 'pending') return { type: 'unavailable' };
      if (status === 'unsupported') return { type: 'not-found' };
      const installed = entries.find((entry) => entry.appId === appId);
      if (installed) {
        // Parts of the product are not for users to open.
        if (installed.hostIntegration || installed.presentation?.hidden) {
          return { type: 'not-found' };
        }
        if (installed.enabled && !installed.available) return { type: 'unavailable' };
        const preparation = installed.enabled ? 'ready' : 'enable-required';
        const name = operations.nameOf(installed);
        const binding = createNkappTargetBinding(operations, appId, name, preparation);
        return { type: 'matched', binding };
      }
      const item = await operations.queryMarket(appId);
      if (!item) return { type: 'not-found' };
      const answer = await operations.queryRelease(appId);
      if (answer.status !== 'available') return { type: 'unavailable' };
      const offered = { appId, ...item, release: answer.release };
      const binding = createNkappTargetBinding(
        operations,
        appId,
        item.name,
        'install-required',
        offered,
      );
      return { type: 'matched', binding };
    },
  };
}

async function readCatalog({ readCatalog: read }: Pick<NkappOperations, 'readCatalog'>) {
  try {
    return await read();
  } catch (error) {
    if (!/apps-disabled|platform-unsupported/.test(errorMessage(error))) throw error;
    return { status: 'unsupported', entries: [] } as const;
  }
}

export function createNkappTargetBinding(
  operations: NkappOperations,
  appId: string,
  displayName: string,
  preparation: AppTargetBinding['preparation'],
  offered?: OfferedApp,
): AppTargetBinding {
  return {
    providerType: nkappTargetType,
    appId,
    displayName,
    preparation,
    ...(offered && { confirmation: { type: nkappTargetType, payload: offered } }),
    async prepare() {
      if (preparation === 'enable-required') await operations.enable(appId);
      if (preparation === 'install-required') {
        const answer = await operations.queryRelease(appId);
        const release = answer.status === 'available' ? answer.release : undefined;
        const { capabilities } = release?.nkappRawMeta ?? {};
        if (!release || !isRecord(capabilities) || !capabilities.desk) {
          throw new Error('NKAPP release is unavailable');
        }
        // The user has agreed to what another release may do.
        if (offered && !isSameRelease(offered.release, release)) throw new Error('release-changed');
        await operations.install(appId, release);
      }
      return { deskComponent: await operations.findDeskContribution(appId) };
    },
  };
}

function isSameRelease(one: OfferedRelease, other: OfferedRelease): boolean {
  const describe = ({ nkappRawMeta, toolPageServers = [] }: OfferedRelease): string =>
    canonicalJson([nkappRawMeta, toolPageServers]);
  return describe(one) === describe(other);
}
