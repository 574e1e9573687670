import { AppWindow } from 'lucide-react';
import { McpAppPane } from '#renderer/platform/conversation/mcp-apps/mcp-app-pane.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { appOpenFailures } from '#renderer/platform/viewers/use-app-viewers.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { ViewedFile } from '#renderer/platform/workbench/viewer-types.ts';

interface FileToolDialogProps {
  file: ViewedFile;
  viewerId: string;
  onClose: () => void;
}

/** Shows what a tool of an application makes of a file that belongs to no conversation of this computer. */
export default function FileToolDialog({ file, viewerId, onClose }: FileToolDialogProps) {
  const { appFiles } = useRpc();
  const { subChatId, path, name } = file;
  return (
    <Dialog isOpen onClose={onClose} title={name} width="wide" ignoresOutsideClicks>
      <div className="relative flex h-[65vh] flex-col">
        <McpAppPane
          place={`dialog/${viewerId}/${path}`}
          subChatId={subChatId}
          open={() => appFiles.openWithTool.mutate({ viewerId, file: { subChatId, path } })}
          title={name}
          problemTitle={t('panel.view')}
          icon={AppWindow}
          describeFailure={(failure) =>
            failureText(failure, appOpenFailures, 'fileActions.appFailed')
          }
          suggestText={(text) => {
            onClose();
            commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, text).catch(showErrorToast);
          }}
          isClosed={() => true}
        />
      </div>
    </Dialog>
  );
}
