import { FolderOpen, SearchX } from 'lucide-react';
import { type ComponentProps, useCallback, useDeferredValue, useMemo, useState } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { VirtualList } from '#renderer/platform/design/virtual-list.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useToday } from '#renderer/platform/locale/use-today.ts';
import type { DriveCollection, DriveEntry } from '#shared/spaces/drive.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { showSpaceFailure, spaceFailureText } from '../failure-text.ts';
import { CollaborationSpaceStatusPanel } from '../sources/status-panel.tsx';
import { useLearningStates } from '../sources/use-learning-states.ts';
import { AddButtons } from './add-buttons.tsx';
import { outermostFolder } from './browser-drive-platform.ts';
import { DriveRow, driveRowHeight } from './drive-row.tsx';
import { FolderPath } from './folder-path.tsx';
import { UploadList } from './upload-list.tsx';
import { useDriveActions } from './use-drive-actions.tsx';
import { useDrive } from './use-drive.ts';
import { useDriveEntries } from './use-drive-entries.ts';
import { useDropTarget } from './use-drop-target.ts';
import { useSpaceUploads } from './use-space-uploads.ts';

/** The next page is requested when the first visible row is this close to the end. */
const rowsAhead = 100;

interface DriveBrowserProps {
  scope: SpaceScope;
  spaceId: string;
  collection: DriveCollection;
  /** Shows a file in the application. */
  onOpen: (entry: DriveEntry) => void;
}

/** Lists the files of a space, and lets its members add to them and change them. It fills its parent's height. */
export function DriveBrowser({ scope, spaceId, collection, onOpen }: DriveBrowserProps) {
  const context = useMemo(() => ({ scope, spaceId, collection }), [scope, spaceId, collection]);
  const platform = useDrive({ ...context, preview: onOpen });
  const [folder, setFolder] = useState(outermostFolder);
  const [search, setSearch] = useState('');
  const query = useDeferredValue(search.trim());
  const list = useDriveEntries(platform, { folder, query });
  const learningStates = useLearningStates(context, list.entries);
  const { uploads, list: runningUploads } = useSpaceUploads(context);
  const { act, dialog } = useDriveActions(platform, uploads);

  const upload = async (files: readonly File[]): Promise<void> => {
    try {
      const directory = await platform.locate(folder);
      for (const file of files) {
        await uploads.addFile(directory, file).catch(showSpaceFailure);
      }
    } catch (error) {
      showSpaceFailure(error);
    }
  };
  const drop = useDropTarget((files) => void upload(files));
  const open = useCallback(
    (entry: DriveEntry): void => {
      if (entry.type !== 'directory') {
        act({ action: entry.type === 'link' ? 'open-outside' : 'open', entry });
        return;
      }
      setSearch('');
      setFolder(entry);
    },
    [act],
  );

  return (
    <div
      {...drop.handlers}
      className={classNames(
        '@container flex min-h-0 flex-1 flex-col px-4 pt-2',
        drop.isHovering && 'bg-accent-soft',
      )}
    >
      <div className="mb-2 flex flex-wrap items-center gap-2">
        <SearchField label={t('spaces.drive.search')} value={search} onChange={setSearch} />
        <div className="flex-1" />
        <AddButtons folder={folder} onUpload={(files) => void upload(files)} onAction={act} />
      </div>
      {!query && <FolderPath path={list.path} onOpen={(path) => setFolder({ path })} />}
      <UploadList uploads={uploads} list={runningUploads} />
      <DriveList
        list={list}
        hasQuery={query !== ''}
        learningStates={learningStates}
        onOpen={open}
        onAction={act}
        onLeave={() => setFolder(outermostFolder)}
      />
      {dialog}
    </div>
  );
}

interface DriveListProps extends Pick<ComponentProps<typeof DriveRow>, 'onOpen' | 'onAction'> {
  list: ReturnType<typeof useDriveEntries>;
  hasQuery: boolean;
  learningStates: ReturnType<typeof useLearningStates>;
  /** Leads out of a folder that has been deleted. */
  onLeave: () => void;
}

function DriveList(props: DriveListProps) {
  const { list, hasQuery, learningStates, onOpen, onAction, onLeave } = props;
  const today = useToday();
  if (list.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (list.isGone) {
    const leave = { label: t('spaces.files'), onClick: onLeave };
    const message = spaceFailureText(list.error);
    return <CollaborationSpaceStatusPanel message={message} tone="error" primaryAction={leave} />;
  }
  if (list.error && list.entries.length === 0) {
    const retry = { label: t('common.retry'), onClick: () => void list.retry() };
    const message = spaceFailureText(list.error);
    return <CollaborationSpaceStatusPanel message={message} tone="error" primaryAction={retry} />;
  }
  if (list.entries.length === 0) {
    return hasQuery ? (
      <EmptyState icon={SearchX} title={t('spaces.drive.noMatch')} />
    ) : (
      <EmptyState
        icon={FolderOpen}
        title={t('spaces.drive.empty')}
        text={t('spaces.drive.empty.text')}
      />
    );
  }
  return (
    <VirtualList
      label={t('spaces.files')}
      items={list.entries}
      order={list.entries}
      keyOf={({ id }) => id}
      estimateHeight={() => driveRowHeight}
      className="min-h-0 flex-1"
      onScrolled={({ firstIndex }) =>
        firstIndex + rowsAhead > list.entries.length && list.loadMore()
      }
    >
      {(entry) => (
        <DriveRow
          entry={entry}
          now={today}
          showsFolder={hasQuery}
          learningState={learningStates[entry.id]?.status}
          onOpen={onOpen}
          onAction={onAction}
        />
      )}
    </VirtualList>
  );
}
