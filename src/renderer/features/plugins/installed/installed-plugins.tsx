import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Puzzle, SearchX } from 'lucide-react';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import type { UnifiedPlugin } from '#shared/plugins/plugin-records.ts';
import { useOfferedPlugin } from '../market/use-update-plugin.ts';
import { localizePluginName } from '../use-plugin-in-chat.ts';
import { useSwitchPlugin } from '../use-plugins.ts';

interface InstalledPluginsProps {
  search: string;
  onOpen: (folderName: string) => void;
}

/** Lists the installed plugins, each with its switch. */
export function InstalledPlugins({ search, onOpen }: InstalledPluginsProps) {
  const language = useAtomValue(languageAtom);
  const { plugins } = useRpc();
  const list = useQuery(plugins.listInstalledUnified.queryOptions());
  if (list.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (!list.data) return <ErrorState error={list.error} onRetry={() => void list.refetch()} />;
  const installed = list.data;
  const wanted = search.trim().toLowerCase();
  const found = installed.filter((plugin) =>
    `${localizePluginName(plugin, language)}\n${plugin.description}\n${plugin.descriptionZh ?? ''}`
      .toLowerCase()
      .includes(wanted),
  );
  if (installed.length === 0) {
    return <EmptyState icon={Puzzle} title={t('plugins.none')} text={t('plugins.none.text')} />;
  }
  if (found.length === 0) return <EmptyState icon={SearchX} title={t('plugins.noMatch')} />;
  return (
    <List label={t('plugins.customTab')} isLabelHidden>
      {found.map((plugin) => (
        <PluginRow
          key={`${plugin.source} ${plugin.folderName}`}
          plugin={plugin}
          onOpen={() => onOpen(plugin.folderName)}
        />
      ))}
    </List>
  );
}

function PluginRow({ plugin, onOpen }: { plugin: UnifiedPlugin; onOpen: () => void }) {
  const localized = useLocalized();
  const name = localizePluginName(plugin, useAtomValue(languageAtom));
  const change = useSwitchPlugin(plugin);
  const { isNewer } = useOfferedPlugin(plugin);
  return (
    <ListRow
      title={name}
      text={localized(plugin.description, plugin.descriptionZh)}
      onOpen={onOpen}
    >
      {isNewer && <Status tone="warning">{t('skills.updateAvailable')}</Status>}
      <Switch
        label={name}
        isOn={change.isPending ? change.variables : !plugin.disabled}
        onChange={(next) => change.mutate(next)}
      />
    </ListRow>
  );
}
