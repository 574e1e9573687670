import { AppWindow } from 'lucide-react';
import { McpAppTab } from '#renderer/platform/conversation/mcp-apps/mcp-app-tab.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { appOpenFailures } from '#renderer/platform/viewers/use-app-viewers.ts';
import { fileToolOpeningOf } from '#renderer/platform/workbench/panel/file-tool-tabs.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';

/** Shows what a tool of an application makes of a file, beside the conversation that the file belongs to. */
export default function FileToolTab(props: PanelTabProps) {
  const { tab, subChatId } = props;
  const { appFiles } = useRpc();
  const opening = fileToolOpeningOf(tab);
  return (
    <McpAppTab
      {...props}
      subChatId={opening?.subChatId ?? subChatId}
      open={async () => {
        if (!opening) return null;
        const { viewerId, subChatId: owner, path } = opening;
        return appFiles.openWithTool.mutate({ viewerId, file: { subChatId: owner, path } });
      }}
      documentKey={opening?.key}
      icon={AppWindow}
      title={tab.title ?? t('panel.view')}
      describeFailure={(failure) => failureText(failure, appOpenFailures, 'fileActions.appFailed')}
    />
  );
}
