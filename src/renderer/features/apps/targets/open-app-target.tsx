import { useMutation } from '@tanstack/react-query';
import { useStore } from 'jotai';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  type AppTargetBinding,
  AppTargetResolver,
} from '#renderer/platform/app-targets/target-resolver.ts';
import { workbenchFailures } from '#renderer/platform/app-targets/workbench-failures.ts';
import { useWorkbenchTargets } from '#renderer/platform/app-targets/workbench-target.ts';
import { findDeskContribution } from '#renderer/platform/app-views/module-state.ts';
import { hasLaunchAtom } from '#renderer/platform/app-views/window-launch.ts';
import { newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { describeAppAccess } from '#shared/apps/access.ts';
import { useAppOperations, useRefreshApps } from '../app-operations.ts';
import { appFailureText } from '../app-texts.ts';
import { ConsentDialog } from '../consent-dialog.tsx';
import { useAppName } from '#renderer/platform/locale/use-app-name.ts';
import {
  createNkappTargetProvider,
  type NkappOperations,
  nkappTargetType,
  type OfferedApp,
} from './nkapp-target.ts';
import { type ConfirmationProps, TargetDialog } from './target-dialog.tsx';

interface OpenAppTargetProps {
  appId: string;
  /** The text with which the task begins. The user sends it. */
  prompt: string;
  /** Called once there is nothing more to ask. */
  onDone: () => void;
}

/** Opens a new task with an application or a workbench, after the user has agreed to whatever that takes. */
export function OpenAppTarget({ appId, prompt, onDone }: OpenAppTargetProps) {
  const operations = useNkappOperations();
  const workbenches = useWorkbenchTargets();
  const [, setDraft] = useDraft(newTaskDraft);
  const resolution = useMutation({
    mutationFn: () =>
      new AppTargetResolver([createNkappTargetProvider(operations), workbenches]).resolve(appId),
  });
  const { preparation, progress, cancel } = usePreparation();
  // These callbacks are dropped if the user has gone elsewhere.
  const open = (target: AppTargetBinding): void =>
    preparation.mutate(target, {
      onSuccess(workbenchId) {
        onDone();
        if (workbenchId !== undefined) setDraft((now) => ({ ...now, workbenchId }));
        // The new task shows which workbench it has, so the text need not say it.
        const ownText =
          workbenchId === undefined ? t('apps.use.message', { name: target.displayName }) : '';
        const text = prompt || ownText;
        commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, text).catch(showErrorToast);
      },
      onError(error) {
        // The user has declined what the workbench may reach.
        if (readFailureCode(error) === 'VADAVOR_DOWNLOAD_CANCELLED') onDone();
      },
    });
  const begin = useEffectEvent(() =>
    resolution.mutate(undefined, {
      onSuccess(found) {
        // The page of the application says why it cannot be used.
        if (found.type !== 'resolved') onDone();
        else if (found.binding.preparation === 'ready') open(found.binding);
      },
    }),
  );
  useEffect(() => begin(), [appId]);

  const found = resolution.data?.type === 'resolved' ? resolution.data.binding : undefined;
  useEffect(() => found?.stage?.(), [found]);
  const binding = found?.preparation === 'ready' && !preparation.isError ? undefined : found;
  return (
    <TargetDialog
      preparation={{
        status: preparation.isPending
          ? 'preparing'
          : preparation.isError
            ? 'preparation-failed'
            : 'waiting',
        binding,
        preparationProgress: progress,
        ...(preparation.isError && { error: describeFailure(preparation.error) }),
      }}
      renderers={{ [nkappTargetType]: InstallConfirmation }}
      onConfirm={() => binding && open(binding)}
      onCancel={() => {
        cancel();
        onDone();
      }}
    />
  );
}

/** Prepares what was found, and opens the view of an application. Returns the workbench for the new task, if it is one. */
function usePreparation() {
  const { apps } = useRpc();
  const store = useStore();
  const [progress, setProgress] = useState<number>();
  const cancellation = useRef<AbortController>(undefined);
  const preparation = useMutation({
    meta: { showsFailure: true },
    async mutationFn(target: AppTargetBinding) {
      cancellation.current = new AbortController();
      const { signal } = cancellation.current;
      const { deskComponent, workbenchId } = await target.prepare({
        signal,
        onProgress: setProgress,
      });
      if (!deskComponent) return workbenchId;
      const { viewId } = deskComponent;
      await apps.open.mutate({ appId: target.appId, viewId });
      // The new task takes the view.
      store.set(hasLaunchAtom, true);
      return undefined;
    },
  });
  return { preparation, progress, cancel: () => cancellation.current?.abort() };
}

function describeFailure(error: unknown): string {
  const isOfWorkbench = (readFailureCode(error) ?? '') in workbenchFailures;
  return isOfWorkbench ? failureText(error, workbenchFailures) : appFailureText(error);
}

function InstallConfirmation({
  binding,
  isPending,
  error,
  onConfirm,
  onCancel,
}: ConfirmationProps) {
  const { appId, name, publisher, release } = binding.confirmation!.payload as OfferedApp;
  const { version, sizeBytes, nkappRawMeta, toolPageServers } = release;
  return (
    <ConsentDialog
      consent={{
        appId,
        name,
        title: t('apps.install.title', { name }),
        publisher,
        version,
        sizeBytes,
        access: describeAppAccess(nkappRawMeta, toolPageServers),
        isBusy: isPending,
        error,
        onAgree: onConfirm,
        onClose: onCancel,
      }}
    />
  );
}

function useNkappOperations(): NkappOperations {
  const { apps, nkapp } = useRpc();
  const operations = useAppOperations();
  const refresh = useRefreshApps();
  const nameOf = useAppName();
  const run = async (...call: Parameters<typeof operations.run>): Promise<void> => {
    try {
      if (!(await operations.run(...call))) throw new Error('app-busy');
    } finally {
      await refresh();
    }
  };
  return {
    readCatalog: () => nkapp.getInstalledDeskComponents.query(),
    nameOf,
    async queryMarket(appId) {
      const { market } = await apps.getDetail.query({ appId }).catch((error: Error) => {
        if (error.message.includes('app-not-found')) return { market: undefined };
        throw error;
      });
      return market && { name: market.item.name, publisher: market.item.publisher.name };
    },
    queryRelease: (appId) => apps.queryRelease.query({ appId }),
    install: (appId, { packageRef }) =>
      run(appId, 'install', () => apps.install.mutate({ appId, packageRef })),
    enable: (appId) => run(appId, 'enable', () => apps.enable.mutate({ appId })),
    async findDeskContribution(appId) {
      const catalog = await nkapp.getInstalledDeskComponents.query();
      const entry = catalog.entries.find((each) => each.appId === appId);
      return (
        entry && findDeskContribution({ ...entry, revision: entry.installationRevision }, catalog)
      );
    },
  };
}
