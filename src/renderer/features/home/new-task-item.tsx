import { SquarePen } from 'lucide-react';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useMainView } from '#renderer/platform/workbench/navigation.ts';
import { SidebarItem } from '#renderer/platform/workbench/sidebar-item.tsx';
import { useShortcutOf } from '#renderer/platform/workbench/shortcut-settings.ts';

export function NewTaskItem() {
  const { TASK_NEW } = RENDERER_COMMANDS;
  return (
    <SidebarItem
      icon={SquarePen}
      label={t('workbench.newTask')}
      shortcut={useShortcutOf(TASK_NEW)}
      isActive={useMainView(mainNavigation).type === 'new-chat'}
      onClick={() => void commandRegistry.execute(TASK_NEW)}
    />
  );
}
