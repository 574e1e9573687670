import { useMutation } from '@tanstack/react-query';
import {
  createContext,
  type ReactNode,
  use,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAppName } from '#renderer/platform/locale/use-app-name.ts';
import { useMarketTracking } from '#renderer/platform/market/tracking.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { describeAppAccess, findNewAccess } from '#shared/apps/access.ts';
import type {
  AppOperationType,
  InstalledAppItem,
  OfferedRelease,
  SelectedAppPackage,
} from '#shared/apps/installed-apps.ts';
import { AUTHORIZATION_REVOCATION_PENDING } from '#shared/apps/open-platform.ts';
import { OFFICE_APPS_EVENTS } from '#shared/tracking-events/markets.ts';
import {
  type AppOperationRecord,
  useAppOperation,
  useAppOperations,
  useRefreshApps,
} from './app-operations.ts';
import { appFailureText } from './app-texts.ts';
import { type Consent, ConsentDialog } from './consent-dialog.tsx';
import { useInstalledApps, usePackageName } from './use-apps.ts';
import { useOpenPlatformFlow } from './open-platform/use-open-platform.tsx';
import { RemoveDialog } from './remove-dialog.tsx';

interface Change {
  appId: string;
  name: string;
  operation: AppOperationType;
  start: () => Promise<{ operationId: string }>;
  /** One of several. Whoever has started them reports how they have ended, except for warnings. */
  isPartOfBatch?: boolean;
}

const successTexts = {
  install: 'workbenchMarket.installSuccess',
  update: 'workbenchMarket.updateSuccess',
  uninstall: 'workbenchMarket.uninstallSuccess',
  enable: 'apps.enableSuccess',
  disable: 'apps.disableSuccess',
} as const;

/** Returns a function that changes an application, reports the result and returns it. */
export function useChangeApp(): (change: Change) => Promise<AppOperationRecord | undefined> {
  const operations = useAppOperations();
  const refresh = useRefreshApps();
  const track = useMarketTracking();
  return async ({ appId, name, operation, start, isPartOfBatch }) => {
    const action = isPartOfBatch ? 'batch_remove' : operation;
    const event = { content_type: 'nkapp', item_id: appId, action };
    track({ ...event, event_type: OFFICE_APPS_EVENTS.ACTION_CLK });
    try {
      const record = await operations.run(appId, operation, start);
      if (!record) return undefined;
      track({ ...event, event_type: OFFICE_APPS_EVENTS.ACTION_RESULT, result: 'success' });
      if (record.warnings.includes(AUTHORIZATION_REVOCATION_PENDING)) {
        toast.warning(t('openPlatform.withdraw.pending'));
      } else if (record.warnings.length > 0) toast.warning(t('apps.postInstallWarning', { name }));
      else if (!isPartOfBatch) toast.success(t(successTexts[operation], { name }));
      return record;
    } catch (error) {
      track({ ...event, event_type: OFFICE_APPS_EVENTS.ACTION_RESULT, result: 'failed' });
      if (!isPartOfBatch) toast.error(appFailureText(error, operation));
      return undefined;
    } finally {
      await refresh();
    }
  };
}

/** Switches an application on or off. */
export function useSwitchApp({ appId }: Pick<InstalledAppItem, 'appId'>, name: string) {
  const { apps } = useRpc();
  const change = useChangeApp();
  return useMutation({
    mutationFn: (isOn: boolean) =>
      change({
        appId,
        name,
        operation: isOn ? 'enable' : 'disable',
        start: () => (isOn ? apps.enable : apps.disable).mutate({ appId }),
      }),
  });
}

interface Target {
  appId: string;
  name: string;
  iconUrl?: string;
  publisher?: string;
}

interface Installer {
  /** The application that is being looked up or installed, until the user is asked. */
  pendingId: string | undefined;
  start: (target: Target, options: { isUpdate: boolean }) => void;
}

const InstallerContext = createContext<Installer | undefined>(undefined);

/** Returns the function that installs or updates an application of the market. */
export function useInstallApp(appId: string) {
  const installer = use(InstallerContext);
  if (!installer) throw new Error('useInstallApp needs an AppInstaller');
  return { start: installer.start, isPending: installer.pendingId === appId };
}

/**
 * Installs and updates applications of the market, and asks for the user's consent. It stands around the lists, because
 * these change while the user is still deciding.
 */
export function AppInstaller({ children }: { children: ReactNode }) {
  const { apps } = useRpc();
  const change = useChangeApp();
  const refresh = useRefreshApps();
  const removal = useRemoveApp();
  const platform = useOpenPlatformFlow({
    offerRemoval: (packageId, close) => (
      <RemoveInstalledButton
        appId={packageId}
        onClick={(...app) => {
          close();
          removal.ask(...app);
        }}
      />
    ),
    onFinished: () => void refresh(),
  });
  const [consent, setConsent] = useState<Consent>();
  const apply = (target: Target, operation: 'install' | 'update', release: OfferedRelease) => {
    const { packageRef } = release;
    const { appId, name } = target;
    const start = () => apps[operation].mutate({ appId, packageRef });
    return change({ appId, name, operation, start });
  };
  const find = useMutation({
    meta: { showsFailure: true },
    mutationFn: async ({ target, isUpdate }: { target: Target; isUpdate: boolean }) => {
      const { appId, name } = target;
      const answer = await apps.queryRelease.query({ appId });
      // The market lists the applications of the open platform, and has no packages of them.
      if (answer.status === 'unavailable' && answer.reason === 'not-found' && !isUpdate) {
        platform.begin(target);
        return;
      }
      if (answer.status === 'unavailable') throw new Error(answer.reason);
      const { release } = answer;
      const access = describeAppAccess(release.nkappRawMeta, release.toolPageServers);
      const operation = isUpdate ? 'update' : 'install';
      const known = isUpdate ? ((await apps.getDetail.query({ appId })).access ?? []) : undefined;
      if (known && findNewAccess(access, known).length === 0) {
        void apply(target, operation, release);
        return;
      }
      setConsent({
        ...target,
        title: t(isUpdate ? 'apps.update.title' : 'apps.install.title', { name }),
        version: release.version,
        sizeBytes: release.sizeBytes,
        access,
        known,
        isUpdate,
        onAgree: () => {
          setConsent(undefined);
          void apply(target, operation, release);
        },
        onClose: () => setConsent(undefined),
      });
    },
    onError: (error, { isUpdate }) =>
      toast.error(appFailureText(error, isUpdate ? 'update' : 'install')),
  });
  const isPending = find.isPending || platform.isPending;
  const installer: Installer = {
    pendingId: isPending ? find.variables?.target.appId : undefined,
    start: (target, { isUpdate }) => find.mutate({ target, isUpdate }),
  };
  return (
    <InstallerContext value={installer}>
      {children}
      {consent ? <ConsentDialog consent={consent} /> : removal.dialog || platform.dialog}
    </InstallerContext>
  );
}

interface RemoveInstalledButtonProps {
  appId: string;
  onClick: (app: InstalledAppItem, name: string) => void;
}

/** Begins the removal of an installed application, if the user may remove it. */
function RemoveInstalledButton({ appId, onClick }: RemoveInstalledButtonProps) {
  const nameOf = useAppName();
  const isBusy = useAppOperation(appId)?.phase === 'running';
  const { data } = useInstalledApps();
  const app = data?.items.find((item) => item.appId === appId);
  if (!app?.canUninstall) return null;
  return (
    <Button kind="danger" disabled={isBusy} onClick={() => onClick(app, nameOf(app))}>
      {t('apps.remove')}
    </Button>
  );
}

interface InstallLocalAppOptions {
  /** Until this is true, packages that were opened outside this program wait. */
  isReady: boolean;
  onInstalled: () => void;
}

/** Installs an application from a file that the user chooses, drops, or has opened outside this program. */
export function useInstallLocalApp({ isReady, onInstalled }: InstallLocalAppOptions) {
  const { apps } = useRpc();
  const change = useChangeApp();
  const nameOf = usePackageName();
  const [selected, setSelected] = useState<SelectedAppPackage & { offeredBy?: string }>();
  const select = useMutation({
    meta: { showsFailure: true },
    mutationFn: ({ path }: { path?: string; offeredBy?: string }) =>
      apps.selectPackage.mutate({ path }),
    onSuccess: (next, { offeredBy }) => next && setSelected({ ...next, offeredBy }),
    onError: (error) => toast.error(appFailureText(error)),
  });
  const isTaking = useRef(false);
  const canAsk = isReady && selected === undefined;
  /** Asks about the next package that was opened outside this program, once the user has decided about the last one. */
  const takeOpened = useEffectEvent(async (): Promise<void> => {
    if (isTaking.current || !canAsk) return;
    isTaking.current = true;
    try {
      let isSelected = false;
      while (!isSelected) {
        const opened = await apps.takeOpenedPackage.mutate();
        if (opened === null) return;
        isSelected = await select.mutateAsync(opened).then(
          () => true,
          () => false,
        );
      }
    } catch (error) {
      toast.error(appFailureText(error));
    } finally {
      isTaking.current = false;
    }
  });
  useSubscription(apps.onPackageOpened, undefined, { onData: () => void takeOpened() });
  useEffect(() => {
    if (canAsk) void takeOpened();
  }, [canAsk]);
  const describe = (chosen: SelectedAppPackage): Consent => {
    const { token, appId, version, manifest, toolPageServers, ...more } = chosen;
    const name = nameOf(chosen);
    return {
      appId,
      name,
      title: t('apps.install.title', { name }),
      ...(typeof manifest.author === 'string' && { publisher: manifest.author }),
      ...(typeof manifest.description === 'string' && { description: manifest.description }),
      version,
      access: describeAppAccess(manifest, toolPageServers),
      ...more,
      onAgree: () => {
        setSelected(undefined);
        const { installedRevision } = more;
        const start = () => apps.installSelected.mutate({ appId, token, installedRevision });
        void change({ appId, name, operation: 'install', start }).then(
          (record) => record && onInstalled(),
        );
      },
      onClose: () => {
        setSelected(undefined);
        // It expires by itself.
        apps.discardSelected.mutate({ token }).catch(() => {});
      },
    };
  };
  return {
    isPending: select.isPending,
    choose: () => select.mutate({}),
    take: (path: string) => select.mutate({ path }),
    dialog: selected && <ConsentDialog consent={describe(selected)} />,
  };
}

/** Removes applications, after the user has decided about their data. */
export function useRemoveApp(onRemoved?: () => void) {
  const { apps } = useRpc();
  const change = useChangeApp();
  const [shown, setShown] = useState<{ app: InstalledAppItem; name: string }>();
  const remove = async (removeData: boolean): Promise<void> => {
    if (!shown) return;
    const { appId, installationId, revision } = shown.app;
    const expected = { appId, installationId, revision, removeData };
    setShown(undefined);
    const record = await change({
      appId,
      name: shown.name,
      operation: 'uninstall',
      start: () => apps.uninstall.mutate(expected),
    });
    if (record) onRemoved?.();
  };
  return {
    ask: (app: InstalledAppItem, name: string) => setShown({ app, name }),
    dialog: shown && (
      <RemoveDialog
        name={shown.name}
        onRemove={(removeData) => void remove(removeData)}
        onClose={() => setShown(undefined)}
      />
    ),
  };
}
