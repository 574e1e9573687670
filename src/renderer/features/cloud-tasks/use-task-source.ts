import { useEffect, useMemo, useRef } from 'react';
import type { PreviewReference } from '#renderer/platform/annotations/reference.ts';
import { showCloudError } from '#renderer/platform/cloud-tasks/cloud-errors.ts';
import { continueCloudTask } from '#renderer/platform/cloud-tasks/send-message.ts';
import { createDraftUpload } from '#renderer/platform/composer/attach-files.ts';
import type { ConversationSource } from '#renderer/platform/conversation/conversation/conversation-source.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { createCloudSource } from './cloud-source.ts';
import type { CloudTaskCache } from './cloud-task-cache.ts';
import { toBackgroundFileTab, toComputerFileTab } from './file-tabs.ts';
import { saveComputerFile } from './save-computer-file.ts';
import { findProducedFile, saveProducedFile } from './task-files.tsx';

interface Options {
  cache: CloudTaskCache;
  scope: CloudScope;
  taskId: string;
  /** True if the task runs on another computer of the user. */
  isElsewhere: boolean;
  /** True while that computer cannot be reached. */
  isOff: boolean;
  /** Shows the list of files. Must be stable. */
  onShowFiles: (isShown: true) => void;
}

/** Returns the source of the task's conversation, which opens and saves files where the task has them. */
export function useTaskSource(options: Options): ConversationSource {
  const { cache, scope, taskId, isElsewhere, isOff, onShowFiles } = options;
  const { rpc } = usePageSession();
  const panel = useTaskPanel(taskId, { isBackground: true });
  const isOffNow = useRef(isOff);
  useEffect(() => {
    isOffNow.current = isOff;
  }, [isOff]);
  return useMemo(
    () => ({
      // oxlint-disable-next-line react/refs -- `isOffNow` is read when the user sends a message
      ...createCloudSource({
        cache,
        rpc: rpc.cloudTasks,
        scope,
        taskId,
        async send(message) {
          // The service could only say that the task cannot be reached.
          if (isOffNow.current) {
            showCloudError(new Error('METADATA_COMPUTER_OFFLINE'));
            throw new DOMException('The message was not sent', 'AbortError');
          }
          return continueCloudTask(rpc.cloudTasks, { scope, taskId, message });
        },
      }),
      // Another computer cannot read the files of this one.
      saveUpload: isElsewhere ? undefined : createDraftUpload(rpc),
      hasAnnotations: !isElsewhere,
      async saveFile(path: string) {
        if (isElsewhere) return saveComputerFile(rpc, { taskId, path });
        const isFound = await saveProducedFile(rpc.cloudTasks, { scope, taskId, path });
        if (!isFound) onShowFiles(true);
      },
      async openFile(path: string, focused?: PreviewReference) {
        if (isElsewhere) return panel.open(toComputerFileTab(path));
        const file = await findProducedFile(rpc.cloudTasks, { scope, taskId, path });
        if (file) panel.open(toBackgroundFileTab(file, focused));
        else onShowFiles(true);
      },
    }),
    // The view has the scope in its key.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
    [cache, rpc, taskId, panel, isElsewhere, onShowFiles],
  );
}
