import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

/** Renders the switch that lets the user's other programs control the application. */
export default function DesktopControlSection() {
  const { desktopControl } = useRpc();
  const queryClient = useQueryClient();
  const status = useQuery(desktopControl.getStatus.queryOptions()).data;
  const change = useMutation({
    ...desktopControl.setEnabled.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(desktopControl.getStatus.queryFilter()),
  });
  if (!status) return null;
  const { isEnabled, isOpen, command } = status;
  const title = t('desktopControl.title');
  const choose = async (isOn: boolean): Promise<void> => {
    const isAgreed =
      !isOn ||
      (await confirm({
        title: t('desktopControl.confirm.title'),
        text: t('desktopControl.confirm.text'),
        action: t('desktopControl.confirm.button'),
        isDangerous: true,
      }));
    if (isAgreed) change.mutate({ isEnabled: isOn });
  };
  return (
    <>
      {isEnabled && (
        <Notice tone="warning">
          {t(isOpen ? 'desktopControl.warning' : 'desktopControl.notRunning')}
        </Notice>
      )}
      <SettingsGroup>
        <SettingsRow title={title} text={t('desktopControl.text')}>
          <Switch
            label={title}
            isOn={change.isPending ? change.variables.isEnabled : isEnabled}
            isDisabled={change.isPending}
            onChange={(isOn) => void choose(isOn)}
          />
        </SettingsRow>
        {isEnabled && isOpen && <ServerConfiguration command={command} />}
      </SettingsGroup>
    </>
  );
}

function ServerConfiguration({ command }: { command: { command: string; args: string[] } }) {
  const text = JSON.stringify({ mcpServers: { nuvikwork: command } }, undefined, 2);
  return (
    <div className="px-4 py-3">
      <div className="mb-2 flex items-center gap-2">
        <p className="flex-1 text-small text-muted">{t('desktopControl.server')}</p>
        <CopyButton text={() => text} label={t('desktopControl.copy')} />
      </div>
      <pre className="overflow-x-auto rounded-card bg-sunken p-3 text-small">{text}</pre>
    </div>
  );
}
