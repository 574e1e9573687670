import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import { Dashboard } from './dashboard.tsx';

/** Shows a dashboard beside the conversation. */
export default function DashboardTab({ chat, tab }: PanelTabProps) {
  const panel = useTaskPanel(chat.id);
  return (
    <Dashboard
      id={tab.id}
      shownIn={chat.id}
      onNamed={(name) => panel.put({ ...tab, title: name })}
      onDeleted={() => panel.close(tab)}
    />
  );
}
