import { useQuery } from '@tanstack/react-query';
import { SquareSlash } from 'lucide-react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import type {
  ComposerItem,
  ComposerMenuContext,
} from '#renderer/platform/workbench/composer-sections.ts';

/** Returns the slash commands of the installed plugins. Choosing one writes it into the message. */
export function useCommandItems({ isOpen }: ComposerMenuContext): ComposerItem[] {
  const { plugins } = useRpc();
  const localized = useLocalized();
  const commands = useQuery({
    ...plugins.listPluginCommands.queryOptions(),
    enabled: isOpen,
    // A plugin may have changed on disk since the menu was last open.
    refetchOnMount: 'always',
  }).data;
  return (commands ?? []).map((entry) => {
    const { pluginCommandRouteName, pluginName, name, nameEn, argumentHint } = entry;
    const { description, descriptionEn, descriptionZh } = entry;
    const command = `/${pluginCommandRouteName}`;
    return {
      icon: SquareSlash,
      name: command,
      hint: argumentHint,
      keyword: [name, nameEn, pluginName].join(' '),
      detail: localized(descriptionEn ?? description, descriptionZh ?? description),
      mention: { label: command, token: command },
    };
  });
}
