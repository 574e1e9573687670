import { useSuspenseQuery } from '@tanstack/react-query';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import { DeploymentSettings } from './deployment-settings.tsx';
import { NetworkDiagnosticsEntry } from './network-diagnostics-entry.tsx';
import { ProxyForm } from './proxy-form.tsx';

export default function NetworkPage() {
  const stored = useSuspenseQuery(usePageServices().openRpc.settings.getProxy.queryOptions()).data;
  return (
    <>
      <ProxyForm stored={stored} />
      <SettingsGroup>
        <NetworkDiagnosticsEntry />
      </SettingsGroup>
      <DeploymentSettings />
    </>
  );
}
