import { useMutation, useSuspenseQuery } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { LocalInferenceSetup } from '#shared/local-inference/setup-state.ts';
import { localModelFailures } from './failures.ts';
import { openLocalModelSetup, useLocalModelSetup } from './use-setup.ts';

/** Offers the model on this device, if one can run here. */
export default function LocalModelSection() {
  const { localInference } = useRpc();
  const { available } = useSuspenseQuery(localInference.getDebugSettings.queryOptions()).data;
  return available && <LocalModelRow />;
}

function LocalModelRow() {
  const { localInference } = useRpc();
  const setup = useLocalModelSetup();
  const uninstall = useMutation({
    ...localInference.control.mutationOptions(),
    onError: (error) => showErrorToast(error, localModelFailures),
    meta: { showsFailure: true },
  });
  const remove = async (): Promise<void> => {
    const question = {
      title: t('localModel.remove.title'),
      text: t('localModel.remove.text'),
      action: t('localModel.remove.confirm'),
      isDangerous: true,
    };
    if (await confirm(question)) uninstall.mutate({ action: 'uninstall' });
  };
  const title = t('localModel.title');
  return (
    <SettingsGroup>
      <SettingsRow title={title} text={describe(setup) ?? t('localModel.text')}>
        {setup?.hasFiles && (
          <Button isBusy={uninstall.isPending} onClick={() => void remove()}>
            {t('localModel.remove')}
          </Button>
        )}
        <Button onClick={openLocalModelSetup}>
          {t(setup?.source ? 'localModel.details' : 'localModel.setUp')}
        </Button>
      </SettingsRow>
    </SettingsGroup>
  );
}

function describe(setup: LocalInferenceSetup | undefined): string | undefined {
  if (!setup?.source) return undefined;
  const { modelName: model } = setup.source;
  const installed = setup.isInstalled ? t('localModel.status.installed', { model }) : undefined;
  if (!setup.state) return installed;
  const { phase, steps } = setup.state;
  if (phase === 'ready') return t('localModel.status.running', { model });
  if (phase === 'failed') return t('localModel.status.failed', { model });
  const isWorking = ['running', 'paused'].includes(steps.artifacts.status);
  return isWorking ? t('localModel.status.working', { model }) : installed;
}
