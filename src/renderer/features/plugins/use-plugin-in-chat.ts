import { useAtomValue } from 'jotai';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { buildToIndexPrefill } from '#shared/market-bridge/prefill.ts';

interface UsablePlugin {
  folderName: string;
  disabled: boolean;
  name: string;
  nameCn?: string;
  nameEn?: string;
}

/** Returns a plugin's name in the language of the interface. */
export function localizePluginName(plugin: UsablePlugin, language: string): string {
  const { folderName, name, nameCn, nameEn } = plugin;
  const names = language === 'en' ? [nameEn, nameCn] : [nameCn, nameEn];
  return [...names, name].find((text) => text?.trim()) ?? folderName;
}

/** Returns a function that opens a new task whose message holds only the mention of a plugin. */
export function usePluginInChat(
  installedPlugins: readonly UsablePlugin[],
  toaster: Pick<typeof toast, 'error'> = toast,
): (folderName: string, displayName?: string) => void {
  const language = useAtomValue(languageAtom);
  return (folderName, displayName = '') => {
    const plugin = installedPlugins.find((known) => known.folderName === folderName.trim());
    if (!plugin) {
      toaster.error(t('plugins.useUnavailable'));
      return;
    }
    if (plugin.disabled) {
      toaster.error(t('plugins.useDisabled'));
      return;
    }
    const prefill = buildToIndexPrefill({
      pluginFolderName: plugin.folderName,
      pluginDisplayName: displayName.trim() || localizePluginName(plugin, language),
    });
    if (!prefill.ok) {
      toaster.error(t('plugins.useUnavailable'));
      return;
    }
    // The blank separates the mention from what the user types next.
    const text = `${prefill.message} `;
    commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, text).catch(showErrorToast);
  };
}
