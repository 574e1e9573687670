import { useMutation, useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Building2, Copy, Ellipsis, FolderOpen, Puzzle, Share2, Trash2 } from 'lucide-react';
import { useMemo } from 'react';
import { insertSuggestion, newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useEnterpriseEntry } from '#renderer/platform/market/enterprise-tab.ts';
import { showExtensionFailure } from '#renderer/platform/market/extension-failures.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { ShareLinkDialog } from '#renderer/platform/market/share-link-dialog.tsx';
import { useShareLink } from '#renderer/platform/market/use-share-link.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { PluginCommandEntry, UnifiedPlugin } from '#shared/plugins/plugin-records.ts';
import { useSubmitPlugin } from '../add/use-submit-plugin.tsx';
import { useUpdatePlugin } from '../market/use-update-plugin.ts';
import { localizePluginName, usePluginInChat } from '../use-plugin-in-chat.ts';
import { useRefreshPlugins, useRemovePlugin, useSwitchPlugin } from '../use-plugins.ts';
import { describeContents } from './describe-contents.ts';
import { MissingConnectors, PluginConnectors } from './plugin-connectors.tsx';
import { PluginDetail } from './plugin-detail.tsx';
import type { PluginDocuments } from './plugin-documents.tsx';

interface InstalledPluginProps {
  /** The plugin's folder. */
  id: string;
  onBack: () => void;
}

export function InstalledPluginPage({ id, onBack }: InstalledPluginProps) {
  const { plugins } = useRpc();
  const installed = useQuery(plugins.listInstalledUnified.queryOptions());
  if (installed.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (!installed.data) {
    return <ErrorState error={installed.error} onRetry={() => void installed.refetch()} />;
  }
  const plugin = installed.data.find(({ folderName }) => folderName === id);
  if (!plugin) {
    return (
      <EmptyState icon={Puzzle} title={t('plugins.useUnavailable')}>
        <Button onClick={onBack}>{t('skills.detail.back')}</Button>
      </EmptyState>
    );
  }
  return <InstalledPlugin plugin={plugin} onBack={onBack} />;
}

/** Describes an installed plugin, and lets the user use, switch, set up, update, share, submit or remove it. */
function InstalledPlugin({ plugin, onBack }: { plugin: UnifiedPlugin; onBack: () => void }) {
  const { plugins } = useRpc();
  const { folderName, disabled, version } = plugin;
  const localized = useLocalized();
  const name = localizePluginName(plugin, useAtomValue(languageAtom));
  const contents = useQuery(plugins.getPluginDocuments.queryOptions({ folderName }));
  const routes = useQuery(plugins.listPluginCommands.queryOptions()).data ?? [];
  const use = usePluginInChat([plugin]);
  const change = useSwitchPlugin(plugin);
  const update = useUpdatePlugin(plugin);
  const documents = useInstalledDocuments(folderName);
  const [, setDraft] = useDraft(newTaskDraft);
  const nameCommand = ({ fileName, name: shortName }: PluginCommandEntry): string => {
    const route = routes.find(
      (command) => command.pluginFolderName === folderName && command.fileName === fileName,
    );
    return route ? `/${route.pluginCommandRouteName}` : shortName;
  };
  const startCommand = (command: PluginCommandEntry): void => {
    const label = nameCommand(command);
    const mention = { label, token: label, hint: command.argumentHint };
    setDraft((draft) => insertSuggestion(draft, { text: `${label} `, mentions: [mention] }));
    mainNavigation.navigate({ type: 'new-chat' });
  };
  return (
    <PluginDetail
      title={name}
      description={localized(plugin.description, plugin.descriptionZh)}
      iconUrl={plugin.icon}
      facts={[
        version && t('skills.detail.version', { version }),
        describeContents({
          skillCount: plugin.skills.length,
          commandCount: plugin.commands.length,
          connectorCount: plugin.connectors.length,
        }),
      ]}
      contents={{ skills: plugin.skills, commands: plugin.commands, ...contents.data }}
      documents={documents}
      status={<MissingConnectors plugin={plugin} />}
      connectors={<PluginConnectors plugin={plugin} />}
      nameCommand={nameCommand}
      onCommand={disabled ? undefined : startCommand}
      onBack={onBack}
      actions={
        <>
          <PluginMenu plugin={plugin} name={name} onRemoved={onBack} />
          <Switch
            label={name}
            isOn={change.isPending ? change.variables : !disabled}
            onChange={(next) => change.mutate(next)}
          />
          {update.isAvailable && (
            <Button isBusy={update.isPending} onClick={update.start}>
              {t('market.update')}
            </Button>
          )}
          {update.dialog}
          <Button kind="primary" disabled={disabled} onClick={() => use(folderName, name)}>
            {t('plugins.use')}
          </Button>
        </>
      }
    />
  );
}

interface PluginMenuProps {
  plugin: UnifiedPlugin;
  name: string;
  onRemoved: () => void;
}

function PluginMenu({ plugin, name, onRemoved }: PluginMenuProps) {
  const { plugins } = useRpc();
  const { folderName, source } = plugin;
  const organisation = useEnterpriseEntry('plugin');
  const refresh = useRefreshPlugins();
  const remove = useRemovePlugin(plugin, onRemoved);
  const submission = useSubmitPlugin(plugin, name);
  const sharing = useShareLink(() => plugins.sharePlugin.mutate({ folderName }));
  const copy = useMutation({
    meta: { showsFailure: true },
    mutationFn: () => plugins.forkPlugin.mutate({ folderName }),
    onError: (error) => showExtensionFailure(error, 'failure.unknown'),
    onSuccess: async ({ folderName: id }) => {
      await refresh();
      toast.success(t('plugins.detail.customised'));
      mainNavigation.navigate({ type: 'plugins', source: 'installed', id });
    },
  });
  const askToRemove = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('plugins.remove.title', { name }),
      text: t('plugins.remove.text'),
      action: t('plugins.remove'),
      isDangerous: true,
    });
    if (isAgreed) remove.mutate();
  };
  const reveal = (): void => {
    plugins.revealFolder.mutate({ folderName }).catch(showErrorToast);
  };
  const entries: MenuEntry[] = [
    {
      icon: Share2,
      label: t('skills.detail.share'),
      isDisabled: sharing.isSharing,
      onSelect: sharing.share,
    },
    ...(organisation.canSubmit && source !== 'enterprise'
      ? [{ icon: Building2, label: t('skills.detail.submitTeam'), onSelect: submission.open }]
      : []),
    {
      icon: Copy,
      label: t('plugins.detail.customise'),
      isDisabled: copy.isPending,
      onSelect: () => copy.mutate(),
    },
    { icon: FolderOpen, label: t('plugins.detail.openFolder'), onSelect: reveal },
    'separator',
    {
      icon: Trash2,
      label: t('skills.detail.remove'),
      isDangerous: true,
      isDisabled: remove.isPending,
      onSelect: () => void askToRemove(),
    },
  ];
  return (
    <>
      <Menu entries={entries} align="end">
        <IconButton icon={Ellipsis} label={t('skills.detail.more', { name })} />
      </Menu>
      {sharing.link && <ShareLinkDialog name={name} link={sharing.link} onClose={sharing.close} />}
      {submission.dialog}
    </>
  );
}

function useInstalledDocuments(folderName: string): PluginDocuments {
  const { plugins } = useRpc();
  return useMemo(() => {
    const follow = async (documentPath: string, link: string): Promise<void> => {
      const target = { folderName, documentPath, link };
      const { path, isOutsidePlugin } = await plugins.resolveDocumentLink.query(target);
      const isAgreed =
        !isOutsidePlugin ||
        (await confirm({
          title: t('plugins.outside.title'),
          text: path,
          action: t('plugins.outside.open'),
        }));
      if (isAgreed) await plugins.showDocumentLink.mutate(target);
    };
    return {
      id: `installed ${folderName}`,
      readFile: (path) => plugins.readPluginFile.query({ folderName, path }),
      openOther: (documentPath, link) => void follow(documentPath, link).catch(showErrorToast),
    };
  }, [plugins, folderName]);
}
