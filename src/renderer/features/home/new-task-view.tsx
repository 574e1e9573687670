import { disposeAll } from '#shared/async/disposable.ts';
import { useQuery } from '@tanstack/react-query';
import { useEffect, useRef, useSyncExternalStore } from 'react';
import { BackgroundModelMenu } from '#renderer/platform/cloud-tasks/background-model-menu.tsx';
import { UndeliveredMessages } from '#renderer/platform/cloud-tasks/undelivered-messages.tsx';
import { useLateCloudCapabilities } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import type { SaveUpload } from '#renderer/platform/composer/attach-files.ts';
import { Composer } from '#renderer/platform/composer/composer.tsx';
import { newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { ModelMenu } from '#renderer/platform/composer/model-menu.tsx';
import { PermissionMenu } from '#renderer/platform/composer/permission-menu.tsx';
import { useHiddenEntries } from '#renderer/platform/workbench/window-layout.ts';
import { useIdentityReading, useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSidebarStore } from '#renderer/platform/tasks/use-sidebar.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import { useFirstMessage } from './first-message.ts';
import { BackgroundModelAlert, PlaceMenu } from './place-menu.tsx';
import { Starters } from './starters.tsx';
import { useSuggestedText } from './suggested-text.ts';
import { useStartBackgroundTask } from './use-start-background-task.ts';
import { useStartTask } from './use-start-task.ts';
import { useWorkFolders } from './use-work-folders.ts';
import { useWorkplace } from './use-workplace.ts';
import { ProjectMenu, WorkplaceMenu } from './workplace-menu.tsx';

export function NewTaskView({ view }: { view: MainView<'new-chat'> }) {
  const { localProjectId } = view;
  // The key remounts the view, which puts the focus back in the composer.
  return <NewTask key={localProjectId} localProjectId={localProjectId} />;
}

function NewTask({ localProjectId }: { localProjectId: string | undefined }) {
  const { chats, industryEditions } = useRpc();
  const editionTexts = useQuery(industryEditions.getHomeTexts.queryOptions()).data;
  const projectList = useProjects();
  const projects = projectList.data?.items ?? [];
  const [workplace, setWorkplace] = useWorkplace(localProjectId);
  const hiddenEntries = useHiddenEntries('homepage');
  const project = projects.find(({ id }) => id === workplace.localProjectId);
  // A task elsewhere does not see the folders of this computer.
  const { isInBackground = false, computer } = workplace;
  const isElsewhere = isInBackground || computer !== undefined;
  const folder = isElsewhere ? undefined : (project?.rootPaths[0] ?? workplace.folder);
  // A chosen folder stays in sight, however it was chosen.
  const isWorkplaceHidden = hiddenEntries.includes('workspaceModeSelect') && !folder;
  // A project that was just created is missing from the cached list until that has reloaded.
  const isLoadingProject =
    workplace.localProjectId !== undefined && !project && projectList.isFetching;
  const [{ modelLevel, workbenchId, marketingTask }, setDraft] = useDraft(newTaskDraft);
  const chooseModel = (next: string): void => setDraft((now) => ({ ...now, modelLevel: next }));
  const composer = useRef<HTMLTextAreaElement>(null);
  const suggest = useSuggestedText(composer);
  const folders = useWorkFolders((chosen) => {
    setWorkplace({ folder: chosen });
    composer.current?.focus();
  });
  const start = useStartTask(workplace, modelLevel, {
    workbenchId,
    marketingTaskId: marketingTask?.id,
  });
  const background = useLateCloudCapabilities();
  // Whoever has chosen another place before must be able to leave it.
  const hasPlaceMenu =
    isElsewhere || (background?.ready && !hiddenEntries.includes('taskEnvironmentSelect'));
  const startElsewhere = useStartBackgroundTask({
    modeId: modelLevel,
    computer,
    // Another computer has projects of its own.
    projectId: computer ? undefined : project?.id,
    startHere: start,
  });
  const saveUpload: SaveUpload = async (upload) => {
    const { subChatId } = await chats.getOrCreateSessionDraft.mutate({});
    return chats.saveUpload.mutate({ subChatId, ...upload });
  };
  useFirstMessage(suggest);
  useEffect(() => {
    const focus = (): void => composer.current?.focus();
    const ends = [
      mainNavigation.onRevisited(focus),
      commandRegistry.register(RENDERER_COMMANDS.COMPOSER_FOCUS, focus),
    ];
    return () => disposeAll(ends);
  }, []);
  return (
    <>
      <MainHeader />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto px-4 pb-12">
        <div className="mx-auto my-auto w-full max-w-[43rem]">
          <h1 className="mb-6 text-center text-[26px]/9 font-semibold text-balance">
            {editionTexts?.prompt ?? <Greeting />}
          </h1>
          {background?.ready && (
            <UndeliveredMessages scope={background.scope} onRestore={suggest} />
          )}
          <Slot name="home-notices" />
          {isInBackground && background?.ready && <BackgroundModelAlert scope={background.scope} />}
          <Composer
            ref={composer}
            isLarge
            conversation={newTaskDraft}
            placeholder={
              editionTexts?.placeholder ??
              t(folder ? 'composer.newTask' : 'composer.newTask.noFolder')
            }
            directory={folder}
            onSend={isElsewhere ? startElsewhere : start}
            hasOneMode={isElsewhere}
            // Another computer cannot read the files of this one.
            onUpload={computer ? undefined : saveUpload}
            startMenus={
              <>
                {!isElsewhere && <PermissionMenu />}
                {!isElsewhere && <Slot name="new-task-menus" />}
                {background && hasPlaceMenu && (
                  <PlaceMenu
                    capabilities={background}
                    workplace={workplace}
                    onChange={(place) => {
                      // The project or folder counts again if the user changes their mind.
                      const { isInBackground: _, computer: __, ...here } = workplace;
                      setWorkplace({ ...here, ...place });
                      // The models differ too.
                      setDraft((now) => ({ ...now, modelLevel: undefined }));
                    }}
                  />
                )}
              </>
            }
            endMenus={
              !isElsewhere ? (
                <ModelMenu modelKey={modelLevel} onChange={chooseModel} />
              ) : (
                // Another computer uses its own model.
                !computer &&
                background?.ready && (
                  <BackgroundModelMenu
                    scope={background.scope}
                    modeId={modelLevel}
                    onChange={chooseModel}
                  />
                )
              )
            }
          />
          <div className="mt-1.5 flex px-1">
            {isInBackground && (
              <ProjectMenu projects={projects} workplace={workplace} onChange={setWorkplace} />
            )}
            {!isWorkplaceHidden && !isElsewhere && (
              <WorkplaceMenu
                projects={projects}
                folders={folders}
                workplace={workplace}
                onChange={setWorkplace}
              />
            )}
          </div>
          <div className="mt-6 min-h-36">
            <Starters
              modelKey={modelLevel}
              onUpload={saveUpload}
              onChoose={(prompt, { needsFolder }) => {
                suggest(prompt);
                if (needsFolder && !folder && !isLoadingProject) folders.browse();
              }}
            />
          </div>
        </div>
      </div>
    </>
  );
}

/** Reads the projects again when the sidebar's change, because they can be edited beside this page. */
function useProjects() {
  const projects = useQuery(useRpc().localProjects.list.queryOptions());
  const { refetch } = projects;
  const { subscribe, getContent } = useSidebarStore();
  const listed = useSyncExternalStore(subscribe, () => getContent()?.projects);
  useEffect(() => void refetch({ cancelRefetch: false }), [refetch, listed]);
  return projects;
}

function Greeting() {
  const reading = useIdentityReading();
  const name = reading.kind === 'known' ? reading.account.username : undefined;
  return name ? t('home.greeting.name', { name }) : t('home.greeting');
}
