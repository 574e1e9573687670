import { useMutation } from '@tanstack/react-query';
import { Download, PanelsTopLeft, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { workbenchFailures } from '#renderer/platform/app-targets/workbench-failures.ts';
import { newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { ConfirmDialog } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { ListRow } from '#renderer/platform/design/list.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MarketIcon } from '#renderer/platform/market/market-icon.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { InstalledWorkbench } from '#shared/workbenches/records.ts';
import type { MarketRow } from './market-rows.ts';
import { OfferButton } from './offer-button.tsx';

interface InstalledWorkbenchRowProps {
  workbench: InstalledWorkbench;
  /** In the user's language, like the description. */
  name: string;
  description: string;
  /** What the market offers under the same id. */
  offer: MarketRow | undefined;
}

/** Shows an installed workbench, and lets the user begin a task with it. */
export function InstalledWorkbenchRow(props: InstalledWorkbenchRowProps) {
  const { workbench, name, description, offer } = props;
  const { id, version } = workbench.manifest;
  const [, setDraft] = useDraft(newTaskDraft);
  const use = (): void => {
    setDraft((now) => ({ ...now, workbenchId: id }));
    commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW).catch(showErrorToast);
  };
  return (
    <ListRow
      picture={<MarketIcon url={offer?.remote.iconUrl} fallback={PanelsTopLeft} />}
      title={name}
      text={[version && t('workbenchMarket.version', { version }), description]
        .filter(Boolean)
        .join(' · ')}
    >
      {offer && offer.state !== 'installed' && <OfferButton row={offer} name={name} />}
      {workbench.enabled && (
        <Button size="small" aria-label={t('workbenchMarket.useNamed', { name })} onClick={use}>
          {t('workbenchMarket.useShort')}
        </Button>
      )}
      <PackageControls workbench={workbench} name={name} />
    </ListRow>
  );
}

function PackageControls({ workbench, name }: { workbench: InstalledWorkbench; name: string }) {
  const { enabled, source } = workbench;
  const { id } = workbench.manifest;
  const { workbenches } = useRpc();
  const [isAsking, setIsAsking] = useState(false);
  const canUninstall = source === 'discovered';
  const options = {
    meta: { showsFailure: true },
    onError: (error: unknown) => showErrorToast(error, workbenchFailures),
  };
  const change = useMutation({ ...workbenches.setEnabled.mutationOptions(), ...options });
  const share = useMutation({ ...workbenches.share.mutationOptions(), ...options });
  const removal = useMutation({
    ...workbenches.uninstall.mutationOptions(),
    ...options,
    onSettled: () => setIsAsking(false),
  });
  return (
    <>
      {canUninstall && (
        <IconButton
          icon={Download}
          label={t('workbenchMarket.shareNamed', { name })}
          disabled={share.isPending}
          onClick={() => share.mutate({ vadavorId: id })}
        />
      )}
      <span title={canUninstall ? undefined : t('workbenchMarket.lifecycleUnavailable')}>
        <IconButton
          icon={Trash2}
          label={t('workbenchMarket.uninstallNamed', { name })}
          disabled={!canUninstall}
          onClick={() => setIsAsking(true)}
        />
      </span>
      <Switch
        label={name}
        isOn={change.isPending ? change.variables.enabled : enabled}
        isDisabled={removal.isPending}
        onChange={(next) => change.mutate({ vadavorId: id, enabled: next })}
      />
      {isAsking && (
        <ConfirmDialog
          question={{
            title: t('workbenchMarket.uninstallTitle'),
            text: t('workbenchMarket.uninstallDescription', { name }),
            action: t(
              removal.isPending ? 'workbenchMarket.uninstalling' : 'workbenchMarket.uninstall',
            ),
            isDangerous: true,
            isBusy: removal.isPending,
            answer: (isAgreed) => {
              if (isAgreed) removal.mutate({ vadavorId: id });
              else if (!removal.isPending) setIsAsking(false);
            },
          }}
        />
      )}
    </>
  );
}
