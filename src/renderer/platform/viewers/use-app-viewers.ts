import { useQuery } from '@tanstack/react-query';
import { AppWindow } from 'lucide-react';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import { type AppViewerCandidate, fileViewerMatchScore } from '#shared/files/file-viewers.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import type { FailureTexts } from '../design/failure-text.ts';
import type { MenuEntry } from '../design/menu.tsx';
import { showErrorToast } from '../design/toast.tsx';
import { useRpc } from '../identity/page-context.ts';
import { withLabel } from '../locale/format.ts';
import { useAppName } from '../locale/use-app-name.ts';
import { contributionRegistry } from '../workbench/contributions.ts';
import { mainNavigation } from '../workbench/main-navigation.ts';
import { taskOf, useMainView } from '../workbench/navigation.ts';
import { useTaskPanel } from '../workbench/panel/panel-state.ts';
import { toFileToolTab } from '../workbench/panel/file-tool-tabs.ts';
import { placeOf, toViewTab, viewTabKind } from '../workbench/panel/view-tabs.ts';
import { fileFailures } from './use-file-actions.ts';

/** Why an application does not show a file. */
export const appOpenFailures: FailureTexts = {
  ...fileFailures,
  FILE_TOO_LARGE: 'fileActions.tooLargeForApp',
  FILE_VIEW_BUSY: 'fileActions.busy',
  NOT_SUPPORTED: 'fileActions.appFailed',
  CAPABILITY_UNAVAILABLE: 'fileActions.appFailed',
};

/**
 * Returns a menu entry for each installed application that shows the file beside the open task. The copy of a file from
 * elsewhere is shown by `showTool`, and only by tools, which do not change it.
 */
export function useAppViewerEntries(
  { subChatId, path }: ConversationFile,
  isMenuOpen: boolean,
  showTool?: (viewerId: string) => void,
): MenuEntry[] {
  const { appFiles, mcp } = useRpc();
  const chatId = taskOf(useMainView(mainNavigation)) ?? '';
  const panel = useTaskPanel(chatId);
  const nameOf = useAppName();
  const isCopy = subChatId === artifactSpaceSessionId;
  const hasPlace = isCopy ? showTool !== undefined : chatId !== '';
  const canShow = hasPlace && contributionRegistry.list('panelTabs').some(isViewTab);
  const { data } = useQuery({
    ...mcp.getFileViewerCatalog.queryOptions(),
    enabled: isMenuOpen && canShow,
  });

  const open = async (candidate: AppViewerCandidate): Promise<void> => {
    if (candidate.target !== 'nkapp-view') {
      if (isCopy) showTool?.(candidate.id);
      else panel.open(toFileToolTab(candidate.id, { subChatId, path }));
      return;
    }
    const operationId = crypto.randomUUID();
    const { appId, viewId } = candidate;
    const intent = { viewId, key: operationId };
    // With the candidate and the path, the tab can open the file again after a restart.
    const file = { subChatId, path, candidate };
    const tab = toViewTab(appId, intent, fileNameOf(path), { file });
    await appFiles.open.mutate({
      operationId,
      // The tab's view looks for its mount under this name.
      contentInstanceId: placeOf(tab, chatId),
      candidate,
      file: { subChatId, path },
    });
    panel.open(tab);
  };

  if (!canShow || !data) return [];
  return data.candidates.filter(isAppViewer).flatMap((candidate) => {
    if (fileViewerMatchScore({ name: path }, candidate) === 0) return [];
    if (isCopy && candidate.target === 'nkapp-view') return [];
    const { title, appTitle = title, appDisplayName } = candidate;
    const app = nameOf({ name: appTitle, displayName: appDisplayName });
    return {
      label: appTitle === title ? app : withLabel(app, title),
      icon: AppWindow,
      onSelect: () => void open(candidate).catch((error) => showErrorToast(error, appOpenFailures)),
    };
  });
}

function isViewTab({ kind }: { kind: string }): boolean {
  return kind === viewTabKind;
}

function isAppViewer(candidate: object): candidate is AppViewerCandidate {
  return 'type' in candidate && candidate.type === 'app';
}
