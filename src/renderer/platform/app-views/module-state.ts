import { useQuery } from '@tanstack/react-query';
import type { AppLaunch } from '#shared/apps/installed-apps.ts';
import type { InstalledAppEntry } from '#shared/apps/views.ts';
import { useRpc } from '../identity/page-context.ts';

const launchReasons = ['disabled', 'no-entry', 'incompatible', 'activation-failed'] as const;

/** Why an application cannot be shown. "binding" means that nothing says which one it is. */
export type AppUnavailableReason =
  | 'binding'
  | 'query'
  | 'unavailable'
  | 'not-installed'
  | (typeof launchReasons)[number];

export type AppModuleState =
  | { readonly type: 'loading' }
  | { readonly type: 'ready'; readonly appId: string; readonly revision: string }
  | { readonly type: 'unavailable'; readonly reason: AppUnavailableReason };

type CatalogEntry = Pick<
  InstalledAppEntry,
  'appId' | 'installationRevision' | 'enabled' | 'available'
>;

/** The result of a query for a list of applications. */
export interface QueriedList<Item> {
  readonly status?: string;
  readonly items: readonly Item[];
  readonly hasFailed?: boolean;
}

interface ListedApp {
  readonly appId: string;
  readonly revision: string;
  readonly enabled: boolean;
  readonly launch: AppLaunch;
}

const loading: AppModuleState = { type: 'loading' };
const unavailable = (reason: AppUnavailableReason): AppModuleState => ({
  type: 'unavailable',
  reason,
});

/** Decides from the catalog whether an application can be shown. The list of installed ones knows why not. */
export function resolveAppModuleState(
  appId: string | undefined,
  catalog: QueriedList<CatalogEntry>,
  installed: QueriedList<ListedApp>,
): AppModuleState {
  if (appId === undefined) return unavailable('binding');
  if (catalog.hasFailed) return unavailable('query');
  if (catalog.status === undefined || catalog.status === 'pending') return loading;
  if (catalog.status !== 'ready') return unavailable('unavailable');
  const entry = catalog.items.find((each) => each.appId === appId);
  if (!entry) return unavailable('not-installed');
  const { installationRevision: revision, enabled } = entry;
  if (enabled && entry.available) return { type: 'ready', appId, revision };
  const isSameRevision = installed.items.some(
    (item) => item.appId === appId && item.revision === revision,
  );
  const listed = isSameRevision ? resolveInstalledAppState(appId, installed) : undefined;
  if (listed?.type === 'unavailable' || (enabled && listed?.type === 'loading')) return listed;
  return unavailable(enabled ? 'unavailable' : 'disabled');
}

export function resolveInstalledAppState(
  appId: string | undefined,
  { status, items, hasFailed }: QueriedList<ListedApp>,
): AppModuleState {
  if (appId === undefined) return unavailable('binding');
  if (hasFailed || status === 'error') return unavailable('query');
  if (status === undefined || status === 'pending' || status === 'undecided') return loading;
  if (status !== 'ready') return unavailable('unavailable');
  const item = items.find((each) => each.appId === appId);
  if (!item) return unavailable('not-installed');
  const { launch, revision, enabled } = item;
  if (launch.status === 'pending') return loading;
  if (launch.status === 'unavailable') {
    return unavailable(launchReasons.find((each) => each === launch.reason) ?? 'unavailable');
  }
  return enabled ? { type: 'ready', appId, revision } : unavailable('disabled');
}

/** Returns whether an application can be shown now, and looks again whenever the user comes back to the window. */
export function useAppModuleState(appId: string | undefined): AppModuleState {
  const { apps, nkapp } = useRpc();
  const options = { enabled: appId !== undefined, refetchOnWindowFocus: 'always' } as const;
  const catalog = useQuery({ ...nkapp.getInstalledDeskComponents.queryOptions(), ...options });
  const list = useQuery({ ...apps.listInstalled.queryOptions(), ...options });
  return resolveAppModuleState(
    appId,
    {
      status: catalog.data?.status,
      items: catalog.data?.entries ?? [],
      hasFailed: catalog.isError,
    },
    { status: list.data?.status, items: list.data?.items ?? [], hasFailed: list.isError },
  );
}

/** Names the view with which an application stands beside a task. */
export interface DeskContribution {
  readonly appId: string;
  readonly installationId: string;
  readonly viewId?: string;
}

/** Returns undefined if the application has no place beside tasks, or has been replaced meanwhile. */
export function findDeskContribution(
  app: Pick<DeskContribution, 'appId' | 'installationId'> & { readonly revision: string },
  catalog: { readonly status: string; readonly entries: readonly InstalledAppEntry[] },
): DeskContribution | undefined {
  const { appId, installationId, revision } = app;
  if (catalog.status !== 'ready') return undefined;
  const entry = catalog.entries.find(
    (each) =>
      each.appId === appId &&
      each.installationId === installationId &&
      each.installationRevision === revision,
  );
  if (!entry?.workbench) return undefined;
  const { viewId } = entry.workbench;
  if (viewId === undefined) return { appId, installationId };
  const hasView = entry.views.some((view) => view.viewId === viewId);
  return hasView ? { appId, installationId, viewId } : undefined;
}
