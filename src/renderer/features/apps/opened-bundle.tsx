import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { describeReplaced } from '#shared/apps/describe-replaced.ts';
import { describeAppAccess } from '#shared/apps/access.ts';
import type { OpenedBundle, OpenedBundleItem } from '#shared/apps/installed-apps.ts';
import { describeAccess } from './app-access.tsx';
import { useRefreshApps } from './app-operations.ts';
import { appFailureText } from './app-texts.ts';
import { describeOrigin } from './consent-dialog.tsx';
import { usePackageName } from './use-apps.ts';

/** Asks about packages that were opened together outside this program. */
export function OpenedBundleInstaller({ onInstalled }: { onInstalled: () => void }) {
  const { apps } = useRpc();
  const bundle = useQuery({ ...apps.getOpenedBundle.queryOptions(), gcTime: 0 });
  const reload = (): void => void bundle.refetch();
  useSubscription(apps.onPackageOpened, undefined, { onData: reload });
  if (!bundle.data) return null;
  const { requestId } = bundle.data;
  return (
    <BundleDialog
      key={requestId}
      bundle={bundle.data}
      onInstalled={onInstalled}
      onChanged={reload}
    />
  );
}

interface BundleDialogProps {
  bundle: OpenedBundle;
  onInstalled: () => void;
  onChanged: () => void;
}

function BundleDialog({ bundle, onInstalled, onChanged }: BundleDialogProps) {
  const { apps } = useRpc();
  const { requestId, revision, items, phase } = bundle;
  const [excluded, setExcluded] = useState<ReadonlySet<string>>(new Set());
  const chosen = items.filter(({ id, status }) => status === 'ready' && !excluded.has(id));
  const close = useMutation({
    mutationFn: () => apps.closeOpenedBundle.mutate({ requestId }),
    onSettled: onChanged,
  });
  const install = useInstallBundle(bundle, {
    onChanged,
    onInstalled() {
      close.mutate();
      onInstalled();
    },
  });
  const refresh = useMutation({
    meta: { showsFailure: true },
    mutationFn: () => apps.refreshOpenedBundle.mutate({ requestId, revision }),
    onError: (error) => toast.error(appFailureText(error)),
    onSettled: onChanged,
  });
  const isInstalling = install.isPending || phase === 'installing';
  const toggle = (id: string, isChosen: boolean): void => {
    const next = new Set(excluded);
    if (isChosen) next.delete(id);
    else next.add(id);
    setExcluded(next);
  };
  return (
    <Dialog
      isOpen
      isUnexpected
      onClose={() => close.mutate()}
      title={t('apps.bundle.title')}
      description={t('apps.bundle.text')}
      footer={
        <>
          {items.some(({ status }) => status === 'failed') && (
            <Button
              isBusy={refresh.isPending}
              disabled={isInstalling}
              onClick={() => refresh.mutate()}
            >
              {t('apps.bundle.refresh')}
            </Button>
          )}
          <Button onClick={() => close.mutate()}>{t('common.cancel')}</Button>
          <Button
            kind="primary"
            isBusy={isInstalling}
            disabled={chosen.length === 0}
            onClick={() => install.mutate(chosen.map(({ id }) => id))}
          >
            {t('apps.bundle.action', { count: chosen.length })}
          </Button>
        </>
      }
    >
      <ul className="flex flex-col gap-3">
        {items.map((item) => (
          <BundleItem
            key={item.id}
            item={item}
            isChosen={chosen.includes(item)}
            isDisabled={isInstalling}
            onChange={(isChosen) => toggle(item.id, isChosen)}
          />
        ))}
      </ul>
    </Dialog>
  );
}

/** Installs the chosen packages. `onInstalled` is called if all of them were installed. */
function useInstallBundle(
  { requestId, revision }: OpenedBundle,
  { onInstalled, onChanged }: Pick<BundleDialogProps, 'onInstalled' | 'onChanged'>,
) {
  const { apps } = useRpc();
  const refreshApps = useRefreshApps();
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: (chosen: string[]) =>
      apps.installOpenedBundle.mutate({ requestId, revision, chosen }),
    onSuccess: (result, chosen) => {
      const ended = result.items.filter(({ id }) => chosen.includes(id));
      const count = ended.filter(({ status }) => status === 'installed').length;
      if (count > 0) toast.success(t('apps.bundle.done', { count }));
      // What has failed stays on the screen with its reason.
      if (count < ended.length) return;
      onInstalled();
    },
    onError: (error) => toast.error(appFailureText(error)),
    onSettled: async () => {
      onChanged();
      await refreshApps();
    },
  });
}

interface BundleItemProps {
  item: OpenedBundleItem;
  isChosen: boolean;
  isDisabled: boolean;
  onChange: (isChosen: boolean) => void;
}

function BundleItem({ item, isChosen, isDisabled, onChange }: BundleItemProps) {
  const nameOf = usePackageName();
  const { id, status, failure = 'failed', package: selected } = item;
  const fileName = id.split(/[/\\]/).at(-1) ?? id;
  if (!selected || status !== 'ready') {
    return (
      <li>
        <p>{selected ? nameOf(selected) : fileName}</p>
        <p className="text-small text-muted">
          {t(status === 'installed' ? 'apps.bundle.installed' : `apps.bundle.${failure}`)}
        </p>
      </li>
    );
  }
  const { manifest, toolPageServers, version } = selected;
  const replaced = describeReplaced(selected, t);
  const warning = describeOrigin(selected.originVerification, selected.replacesOfficial);
  return (
    <li>
      <label className="flex items-center gap-2">
        <input
          type="checkbox"
          checked={isChosen}
          disabled={isDisabled}
          onChange={(event) => onChange(event.target.checked)}
        />
        {nameOf(selected)}
        <span className="text-small text-muted">{t('skills.detail.version', { version })}</span>
      </label>
      <ul className="ml-6 list-disc pl-4 text-small text-muted">
        {describeAppAccess(manifest, toolPageServers).map((access) => (
          <li key={access.kind}>{describeAccess(access)}</li>
        ))}
      </ul>
      {replaced !== undefined && <p className="ml-6 text-small">{replaced}</p>}
      {warning !== undefined && <p className="ml-6 text-small text-warning">{warning}</p>}
    </li>
  );
}
