import { Search } from 'lucide-react';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { SidebarItem } from '#renderer/platform/workbench/sidebar-item.tsx';
import { useShortcutOf } from '#renderer/platform/workbench/shortcut-settings.ts';

export function SearchItem() {
  const { SEARCH_OPEN } = RENDERER_COMMANDS;
  return (
    <SidebarItem
      icon={Search}
      label={t('search.open')}
      shortcut={useShortcutOf(SEARCH_OPEN)}
      onClick={() => void commandRegistry.execute(SEARCH_OPEN)}
    />
  );
}
