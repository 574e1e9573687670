import { disposeAll } from '#shared/async/disposable.ts';
import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { toReadableName } from '#renderer/platform/skills/skill-list.ts';
import type { ManagedResourcesEntry } from '#shared/skills/enterprise-market.ts';

/** Tells the user what the organisation has installed, and follows what it allows. */
export function OrganisationChanges() {
  const session = usePageSession();
  const queryClient = useQueryClient();
  useEffect(() => {
    const { skills, plugins, marketplace } = session.rpc;
    const refresh = (...lists: { queryFilter: () => object }[]): void => {
      for (const list of lists) void queryClient.invalidateQueries(list.queryFilter());
    };
    const ends = [
      session.onDesktopEvent('onManagedResourcesChanged', ({ installed, updated }) => {
        refresh(skills.list, plugins.listInstalledUnified, plugins.listPluginSkills);
        const names = describe([...installed, ...updated]);
        if (names) toast.info(t('extensions.organisationInstalled', { names }));
      }),
      session.onDesktopEvent('onMarketCapabilitySettingsChanged', () =>
        refresh(marketplace.capabilitySettings, marketplace.enterpriseBootstrap),
      ),
    ];
    return () => {
      disposeAll(ends);
    };
  }, [session, queryClient]);
  return null;
}

function describe(entries: readonly ManagedResourcesEntry[]): string {
  return joinNames(entries.flatMap(({ names }) => names.map(toReadableName)));
}
