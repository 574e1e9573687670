import { PanelsTopLeft } from 'lucide-react';
import { McpAppTab } from '#renderer/platform/conversation/mcp-apps/mcp-app-tab.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';

/** Shows a page of the task's workbench beside its conversation. */
export default function WorkbenchTab(props: PanelTabProps) {
  const { subChatId, tab } = props;
  const { workbenches } = useRpc();
  return (
    <McpAppTab
      {...props}
      open={() => workbenches.openView.mutate({ subChatId, viewId: tab.id })}
      icon={PanelsTopLeft}
      title={t('workbenchView.title')}
      describeFailure={() => t('workbenchView.unavailable')}
    />
  );
}
