import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { type FailureTexts, failureText } from '#renderer/platform/design/failure-text.ts';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { type AppAuthorizationScope, asksForNothingNew } from '#shared/apps/open-platform.ts';
import { AppAccessList } from '../app-access.tsx';
import {
  AppInstallAuthorizationFlow,
  describePackageAccess,
  type FlowSnapshot,
} from './install-flow.ts';

/** Explains why an application of the open platform could not be installed or launched. */
export const openPlatformFailures: FailureTexts = {
  access_denied: 'openPlatform.error.denied',
  already_installed: 'openPlatform.error.installed',
  app_busy: 'openPlatform.error.busy',
  app_not_found: 'openPlatform.error.gone',
  authorization_conflict: 'openPlatform.error.changed',
  authorization_incomplete: 'openPlatform.error.incomplete',
  installation_failed: 'openPlatform.error.failed',
  host_not_ready: 'openPlatform.error.notReady',
  identity_mismatch: 'openPlatform.error.invalid',
  installation_changed: 'openPlatform.error.changed',
  installation_source_conflict: 'openPlatform.error.conflict',
  'invalid-metadata': 'openPlatform.error.invalid',
  'invalid-version': 'openPlatform.error.invalid',
  'manifest-unsupported': 'openPlatform.error.incompatible',
  operation_expired: 'openPlatform.error.changed',
  operation_in_progress: 'openPlatform.error.busy',
  package_changed: 'openPlatform.error.changed',
  package_unavailable: 'openPlatform.error.invalid',
  RUNTIME_MANIFEST_UNSUPPORTED: 'openPlatform.error.incompatible',
  RUNTIME_PLATFORM_UNSUPPORTED: 'openPlatform.error.incompatible',
  RUNTIME_VERSION_UNSUPPORTED: 'openPlatform.error.incompatible',
};

const successTexts = {
  install: 'openPlatform.installed',
  revoke: 'openPlatform.withdraw.done',
  allow: 'openPlatform.allow.done',
} as const;

interface Options {
  /** Returns the button that removes the package of another source, which is in the way. It calls `close` first. */
  offerRemoval?: (packageId: string, close: () => void) => ReactNode;
  onFinished?: () => void;
}

/** Installs applications of the open platform, and withdraws their access. `dialog` asks for the user's consent. */
export function useOpenPlatformFlow({ offerRemoval, onFinished }: Options = {}) {
  const rpc = useRpc();
  const queryClient = useQueryClient();
  const [flow] = useState(() => new AppInstallAuthorizationFlow(rpc));
  const snapshot = useSyncExternalStore(flow.onChanged, flow.read);
  useEffect(() => () => flow.close(), [flow]);
  const isDone = snapshot?.state === 'succeeded';
  const refresh = (): void => {
    void queryClient.invalidateQueries(rpc.openPlatformApps.detail.queryFilter());
    void queryClient.invalidateQueries(rpc.openPlatformApps.listWeb.queryFilter());
    onFinished?.();
  };
  const finish = useEffectEvent(() => {
    if (!snapshot) return;
    const { mode, target, installation } = snapshot;
    const { name } = target;
    const isUpdate = installation?.decision.action === 'update';
    toast.success(t(isUpdate ? 'workbenchMarket.updateSuccess' : successTexts[mode], { name }));
    flow.close();
    refresh();
  });
  const cancel = async (): Promise<void> => {
    const name = snapshot?.target.name ?? '';
    // An operation that the main process does not know any more has ended.
    const result = await flow.cancel().catch(() => undefined);
    if (result?.isInstalled) {
      toast.success(t('openPlatform.installed', { name }));
      refresh();
    } else if (result?.warnings.length) toast.warning(t('openPlatform.cancel.pending', { name }));
  };
  useEffect(() => {
    if (isDone) finish();
  }, [isDone]);
  return {
    isPending: snapshot?.state === 'loading' || snapshot?.state === 'working',
    begin: (...request: Parameters<typeof flow.begin>) => void flow.begin(...request),
    dialog: snapshot?.dialogVisible && !isDone && (
      <AuthorizationDialog
        snapshot={snapshot}
        offerRemoval={offerRemoval}
        onConfirm={() => void flow.confirm()}
        onRetry={() => void flow.retry()}
        onClose={() => void cancel()}
      />
    ),
  };
}

interface AuthorizationDialogProps extends Pick<Options, 'offerRemoval'> {
  snapshot: FlowSnapshot;
  onConfirm: () => void;
  onRetry: () => void;
  onClose: () => void;
}

function AuthorizationDialog(props: AuthorizationDialogProps) {
  const { snapshot, offerRemoval, onConfirm, onRetry, onClose } = props;
  const { state, mode, target, packageId, installation, error } = snapshot;
  const isProblem = state === 'failed' || state === 'unknown';
  const isConflict = isProblem && error === 'installation_source_conflict';
  const texts = chooseTexts(snapshot);
  const { authorization } = snapshot.authorization ?? {};
  const isGranted = mode === 'install' && authorization && asksForNothingNew(authorization);
  const scopes = installation?.manifest || isGranted ? undefined : listedScopes(snapshot);
  const access = installation ? describePackageAccess(installation) : [];
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={isProblem ? t('openPlatform.problem.title', { name: target.name }) : texts.title}
      description={isProblem ? undefined : texts.text}
      footer={
        <>
          <Button onClick={onClose}>{t(isProblem ? 'common.close' : 'common.cancel')}</Button>
          {isConflict && packageId !== undefined && offerRemoval?.(packageId, onClose)}
          {isProblem ? (
            !isConflict && (
              <Button kind="primary" onClick={onRetry}>
                {t('openPlatform.retry')}
              </Button>
            )
          ) : (
            <Button
              kind={mode === 'revoke' ? 'danger' : 'primary'}
              isBusy={state !== 'confirmation'}
              onClick={onConfirm}
            >
              {texts.action}
            </Button>
          )}
        </>
      }
    >
      {isProblem && (
        <p role="alert">
          {failureText(
            new Error(error),
            openPlatformFailures,
            state === 'unknown' ? 'openPlatform.error.unknown' : 'openPlatform.error.unavailable',
          )}
        </p>
      )}
      {state === 'loading' && <Status tone="busy">{t('openPlatform.working')}</Status>}
      {!isProblem && installation?.decision.action === 'replace' && (
        <Notice tone="warning">{t('openPlatform.replace')}</Notice>
      )}
      {!isProblem && scopes && <ScopeList scopes={scopes} />}
      {!isProblem && access.length > 0 && (
        <section className="mt-4">
          <h3 className="mb-2 font-medium">{t('apps.access')}</h3>
          <AppAccessList access={access} known={target.known} />
        </section>
      )}
    </Dialog>
  );
}

function ScopeList({ scopes }: { scopes: readonly AppAuthorizationScope[] }) {
  if (scopes.length === 0) return <p>{t('openPlatform.allow.nothing')}</p>;
  return (
    <ul className="flex flex-col gap-2">
      {scopes.map(({ scope_code: code, name, description }) => (
        <li key={code}>
          <span className="font-medium">{name || code}</span>
          {description && <p className="text-small text-muted">{description}</p>}
        </li>
      ))}
    </ul>
  );
}

function chooseTexts({ mode, target: { name }, installation, authorization: view }: FlowSnapshot) {
  const { authorization } = view ?? {};
  if (mode === 'revoke') {
    return {
      title: t('openPlatform.withdraw.title', { name }),
      text: t('openPlatform.withdraw.text'),
      action: t('openPlatform.withdraw.action'),
    };
  }
  if (installation?.manifest) {
    return {
      title: t('openPlatform.package.title', { name }),
      text: t('openPlatform.package.text'),
      action: t('openPlatform.package.install'),
    };
  }
  const allowTexts = {
    title: t('openPlatform.allow.title', { name }),
    text: t('openPlatform.allow.text'),
  };
  if (mode === 'allow') return { ...allowTexts, action: t('openPlatform.allow.action') };
  if (authorization && (authorization.scopes.length === 0 || asksForNothingNew(authorization))) {
    const isUpdate = installation?.decision.action === 'update';
    return {
      title: t(isUpdate ? 'apps.update.title' : 'apps.install.title', { name }),
      action: t(isUpdate ? 'market.update' : 'market.install'),
    };
  }
  return { ...allowTexts, action: t('openPlatform.allow.install') };
}

/** An application that has some of its scopes already asks only for the others. */
export function listedScopes({
  mode,
  authorization: view,
}: Pick<FlowSnapshot, 'mode' | 'authorization'>): readonly AppAuthorizationScope[] | undefined {
  const { scopes, authorization_state: state } = view?.authorization ?? {};
  const isAddition = state === 'partial' && mode !== 'revoke';
  return isAddition ? scopes?.filter(({ granted }) => !granted) : scopes;
}
