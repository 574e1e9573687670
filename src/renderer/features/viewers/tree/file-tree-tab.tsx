import { useQuery } from '@tanstack/react-query';
import { AppWindow, Eye, EyeOff, FolderOpen } from 'lucide-react';
import { useState, type KeyboardEvent } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useFileActions } from '#renderer/platform/viewers/use-file-actions.ts';
import { useOpenWithEntries } from '#renderer/platform/viewers/use-open-with.ts';
import { treePlaceSchema, type TreePlace } from '#renderer/platform/viewers/use-show-in-tree.ts';
import { ViewerLoading } from '#renderer/platform/viewers/viewer-states.tsx';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { fileNameOf, resolveFrom } from '#shared/files/file-name.ts';
import type { BrowserRoot } from '#shared/files/workspace-browser.ts';
import { FolderItem, refreshIntervalMs, TreeContext } from './tree-items.tsx';

/** Shows the folders that a task works in. */
export default function FileTreeTab({ chat, subChatId, tab, isActive }: PanelTabProps) {
  const { files } = useRpc();
  const panel = useTaskPanel(chat.id);
  const target = treePlaceSchema.safeParse(tab.data).data;
  const [hiddenChoice, setIncludeHidden] = useState<boolean>();
  const includeHidden =
    hiddenChoice ?? target?.relativeSegments.some((name) => name.startsWith('.')) ?? false;
  const place = { chatId: chat.id, subChatId };
  const context = useQuery({
    ...files.taskBrowserContext.queryOptions(place),
    refetchInterval: isActive && refreshIntervalMs,
  });
  if (context.isPending) return <ViewerLoading />;
  if (!context.data)
    return <ErrorState error={context.error} onRetry={() => void context.refetch()} />;
  const { roots, signature } = context.data;
  if (roots.length === 0) return <EmptyState icon={FolderOpen} title={t('fileTree.noFolder')} />;

  const open = (root: BrowserRoot, relativePath: string): void => {
    const target = { type: 'workspace-entry', rootId: root.id, relativePath } as const;
    files.resolveBrowseTarget.query({ ...place, target }).then(
      // The file cards use the folder's own path, not the real one. With it, both open the same tab.
      () => panel.openFile(resolveFrom(root.path, relativePath)),
      (error: unknown) =>
        showErrorToast(error, { WORKSPACE_BROWSER_FAILED: 'fileTree.unavailable' }),
    );
  };
  const project = roots.find(({ type }) => type === 'project');
  const nameOf = ({ type, path }: BrowserRoot): string =>
    type === 'project' && chat.hasPrivateWorkspace ? t('chat.ownFolder') : fileNameOf(path);

  return (
    <TreeContext value={{ place, signature, includeHidden, isActive, open }}>
      <div className="flex h-10 shrink-0 items-center border-b border-line pr-3 pb-1 pl-4">
        <h2 className="flex-1 text-muted">{t('fileTree.label')}</h2>
        {project && !chat.hasPrivateWorkspace && (
          <OpenProjectButton folder={{ subChatId, path: project.path }} />
        )}
        <IconButton
          icon={includeHidden ? Eye : EyeOff}
          label={t('fileTree.showHidden')}
          aria-pressed={includeHidden}
          onClick={() => setIncludeHidden(!includeHidden)}
        />
      </div>
      <div
        key={`${signature} ${target?.requestId}`}
        role="tree"
        aria-label={t('fileTree.label')}
        className="min-h-0 flex-1 overflow-y-auto p-2"
        onKeyDown={moveFocus}
      >
        {roots.map((root) => (
          <FolderItem
            key={root.id}
            root={root}
            path=""
            name={nameOf(root)}
            depth={0}
            trail={trailIn(root, target)}
          />
        ))}
      </div>
    </TreeContext>
  );
}

/** Opens the user's own folder in the file manager or in a tool for whole projects, such as a code editor. */
function OpenProjectButton({ folder }: { folder: ConversationFile }) {
  const { subChatId, path } = folder;
  const [isOpen, setIsOpen] = useState(false);
  const { open } = useFileActions(subChatId);
  // The file manager is always there, so it need not be said that nothing else is.
  const tools = useOpenWithEntries(folder, isOpen).filter(
    (entry) => typeof entry === 'object' && 'onSelect' in entry,
  );
  const label = t('chat.openFolder', { name: fileNameOf(path) });
  return (
    <Menu
      align="end"
      entries={[{ icon: FolderOpen, label, onSelect: () => open(path) }, ...tools]}
      onOpenChange={setIsOpen}
    >
      <IconButton icon={AppWindow} label={t('fileActions.openWith')} />
    </Menu>
  );
}

function trailIn(root: BrowserRoot, target: TreePlace | undefined): string[] | undefined {
  const isInRoot = target?.isWorktreeRoot
    ? root.type === 'project'
    : root.path === target?.rootPath;
  return isInRoot ? target?.relativeSegments : undefined;
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>('[role=treeitem]')];
  const current = event.target as HTMLElement;
  const index = items.indexOf(current);
  const levelOf = (item?: HTMLElement): number => Number(item?.getAttribute('aria-level'));
  const next = {
    ArrowDown: items[index + 1],
    ArrowUp: items[index - 1],
    ArrowRight: levelOf(items[index + 1]) > levelOf(current) ? items[index + 1] : undefined,
    ArrowLeft: items.slice(0, index).findLast((item) => levelOf(item) < levelOf(current)),
    Home: items[0],
    End: items.at(-1),
  }[event.key];
  if (!next) return;
  event.preventDefault();
  next.focus();
}
