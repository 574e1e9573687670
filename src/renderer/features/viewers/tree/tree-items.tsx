import { useInfiniteQuery } from '@tanstack/react-query';
import { ChevronRight, Ellipsis, Folder, FolderOpen, type LucideIcon } from 'lucide-react';
import { createContext, use, useEffect, useState, type KeyboardEvent } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { iconOfFile } from '#renderer/platform/design/file-icon.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { BrowserRoot } from '#shared/files/workspace-browser.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';

export const refreshIntervalMs = 2000;

interface Tree {
  place: { chatId: string; subChatId: string };
  signature: string;
  includeHidden: boolean;
  isActive: boolean;
  open: (root: BrowserRoot, relativePath: string) => void;
}

export const TreeContext = createContext<Tree | undefined>(undefined);

interface FolderProps {
  root: BrowserRoot;
  /** Relative to the root. */
  path: string;
  depth: number;
  /** The names that lead from this folder to the file that is to be shown, if it is inside. */
  trail?: string[];
}

export function FolderItem({ name, ...folder }: FolderProps & { name: string }) {
  const [isOpen, setIsOpen] = useState(folder.depth === 0 || folder.trail !== undefined);
  return (
    <>
      <Item
        name={name}
        icon={isOpen ? FolderOpen : Folder}
        depth={folder.depth}
        isOpen={isOpen}
        onActivate={() => setIsOpen(!isOpen)}
      />
      {isOpen && <FolderContent {...folder} depth={folder.depth + 1} />}
    </>
  );
}

function FolderContent({ root, path, depth, trail }: FolderProps) {
  const { place, signature, includeHidden, isActive, open } = use(TreeContext)!;
  const { files } = useRpc();
  const request = { ...place, rootId: root.id, path, includeHidden };
  const listing = useInfiniteQuery({
    queryKey: [...files.listDirectory.queryKey(request), signature],
    queryFn: ({ pageParam, signal }) =>
      files.listDirectory.query({ ...request, cursor: pageParam }, { signal }),
    initialPageParam: undefined as string | undefined,
    getNextPageParam: ({ nextCursor }) => nextCursor,
    enabled: isActive,
    staleTime: 0,
    refetchInterval: refreshIntervalMs,
  });
  const entries = listing.data?.pages.flatMap((page) => page.entries);
  const { hasNextPage, isFetching, isError, fetchNextPage } = listing;
  const isTrailUnlisted = trail !== undefined && !entries?.some(({ name }) => name === trail[0]);
  useEffect(() => {
    if (isTrailUnlisted && hasNextPage && !isFetching && !isError) void fetchNextPage();
  }, [isTrailUnlisted, hasNextPage, isFetching, isError, fetchNextPage]);
  if (!entries?.length) {
    if (listing.isPending) return null;
    return <Item name={t(entries ? 'fileTree.empty' : 'fileTree.unreadable')} depth={depth} />;
  }
  return (
    <>
      {entries.map(({ name, type }) => {
        const child = path ? `${path}/${name}` : name;
        const rest = trail?.[0] === name ? trail.slice(1) : undefined;
        return type === 'directory' ? (
          <FolderItem key={name} root={root} path={child} name={name} depth={depth} trail={rest} />
        ) : (
          <Item
            key={name}
            name={name}
            icon={iconOfFile(name)}
            depth={depth}
            isSelected={rest?.length === 0}
            onActivate={() => open(root, child)}
          />
        );
      })}
      {hasNextPage && (
        <Item
          name={t('fileTree.more')}
          icon={Ellipsis}
          depth={depth}
          onActivate={() => void fetchNextPage()}
        />
      )}
    </>
  );
}

interface ItemProps {
  name: string;
  icon?: LucideIcon;
  depth: number;
  /** Undefined for anything but a folder. */
  isOpen?: boolean;
  isSelected?: boolean;
  onActivate?: () => void;
}

function Item({ name, icon: Icon, depth, isOpen, isSelected, onActivate }: ItemProps) {
  const handleKeyDown = (event: KeyboardEvent): void => {
    const toggleKey = isOpen === undefined ? 'Enter' : isOpen ? 'ArrowLeft' : 'ArrowRight';
    if (!['Enter', ' ', toggleKey].includes(event.key)) return;
    event.preventDefault();
    event.stopPropagation();
    onActivate?.();
  };
  return (
    <div
      ref={isSelected ? scrollIntoView : undefined}
      role="treeitem"
      aria-selected={isSelected}
      aria-level={depth + 1}
      aria-expanded={isOpen}
      aria-disabled={!onActivate}
      tabIndex={depth === 0 ? 0 : -1}
      onKeyDown={handleKeyDown}
      className={classNames(
        'flex h-8 items-center gap-1.5 rounded-control pr-2 -outline-offset-2 aria-selected:bg-accent-soft',
        onActivate ? 'hover:bg-hover' : 'text-muted',
        depth === 0 && 'font-medium',
      )}
      style={{ paddingLeft: 6 + depth * 16 }}
      onClick={onActivate}
    >
      <ChevronRight
        size={14}
        aria-hidden
        className={classNames(
          'text-faint',
          isOpen && 'rotate-90',
          isOpen === undefined && 'invisible',
        )}
      />
      {Icon && <Icon size={16} aria-hidden className="text-muted" />}
      <span className="truncate">{escapeHidden(name)}</span>
    </div>
  );
}

function scrollIntoView(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' });
}
