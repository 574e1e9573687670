import { disposeAll } from '#shared/async/disposable.ts';
import { useQuery } from '@tanstack/react-query';
import { type RefObject, useEffect, useRef, useSyncExternalStore } from 'react';
import { BackgroundModelMenu } from '#renderer/platform/cloud-tasks/background-model-menu.tsx';
import { UndeliveredMessages } from '#renderer/platform/cloud-tasks/undelivered-messages.tsx';
import { useLateCloudCapabilities } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { createDraftUpload } from '#renderer/platform/composer/attach-files.ts';
import { Composer } from '#renderer/platform/composer/composer.tsx';
import { newTaskDraft, useDraft, type Workplace } from '#renderer/platform/composer/draft.ts';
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
import type { CloudCapabilities } from '#shared/cloud-tasks/task-list.ts';
import { useFirstMessage } from './first-message.ts';
import { BackgroundModelAlert, PlaceMenu } from './place-menu.tsx';
import { Starters } from './starters.tsx';
import { useSuggestedText } from './suggested-text.ts';
import { useStartBackgroundTask } from './use-start-background-task.ts';
import { useStartTask } from './use-start-task.ts';
import { useWorkFolders, type WorkFolders } from './use-work-folders.ts';
import { useWorkplace } from './use-workplace.ts';
import { ProjectMenu, WorkplaceMenu } from './workplace-menu.tsx';

export function NewTaskView({ view }: { view: MainView<'new-chat'> }) {
  const { localProjectId } = view;
  // The key remounts the view, which puts the focus back in the composer.
  return <NewTask key={localProjectId} localProjectId={localProjectId} />;
}

function NewTask({ localProjectId }: { localProjectId: string | undefined }) {
  const rpc = useRpc();
  const editionTexts = useQuery(rpc.industryEditions.getHomeTexts.queryOptions()).data;
  const place = usePlace(localProjectId);
  const { workplace, setWorkplace, folder, isElsewhere } = place;
  const { isInBackground = false, computer } = workplace;
  const [{ modelLevel }] = useDraft(newTaskDraft);
  const composer = useRef<HTMLTextAreaElement>(null);
  const suggest = useSuggestedText(composer);
  const folders = useWorkFolders((chosen) => {
    setWorkplace({ folder: chosen });
    composer.current?.focus();
  });
  const start = useStart(place);
  const background = useLateCloudCapabilities();
  const saveUpload = createDraftUpload(rpc);
  useFirstMessage(suggest);
  useFocusOnReturn(composer);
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
            onSend={start}
            hasOneMode={isElsewhere}
            // Another computer cannot read the files of this one.
            onUpload={computer ? undefined : saveUpload}
            startMenus={<StartMenus place={place} background={background} />}
            endMenus={<ModelChoice background={background} workplace={workplace} />}
          />
          <WorkplaceRow place={place} folders={folders} />
          <div className="mt-6 min-h-36">
            <Starters
              modelKey={modelLevel}
              onUpload={saveUpload}
              onChoose={(prompt, { needsFolder }) => {
                suggest(prompt);
                if (needsFolder && !folder && !place.isLoadingProject) folders.browse();
              }}
            />
          </div>
        </div>
      </div>
    </>
  );
}

/** Returns where the next task works, with the project and the folder that this means. */
function usePlace(localProjectId: string | undefined) {
  const projectList = useProjects();
  const projects = projectList.data?.items ?? [];
  const [workplace, setWorkplace] = useWorkplace(localProjectId);
  const project = projects.find(({ id }) => id === workplace.localProjectId);
  // A task elsewhere does not see the folders of this computer.
  const { isInBackground = false, computer } = workplace;
  const isElsewhere = isInBackground || computer !== undefined;
  const folder = isElsewhere ? undefined : (project?.rootPaths[0] ?? workplace.folder);
  // A project that was just created is missing from the cached list until that has reloaded.
  const isLoadingProject =
    workplace.localProjectId !== undefined && !project && projectList.isFetching;
  return { projects, workplace, setWorkplace, project, folder, isElsewhere, isLoadingProject };
}

/** Returns a function that starts the task where it shall work. */
function useStart({ workplace, project, isElsewhere }: Place) {
  const [{ modelLevel, workbenchId, marketingTask }] = useDraft(newTaskDraft);
  const { computer } = workplace;
  const startHere = useStartTask(workplace, modelLevel, {
    workbenchId,
    marketingTaskId: marketingTask?.id,
  });
  const startElsewhere = useStartBackgroundTask({
    modeId: modelLevel,
    computer,
    // Another computer has projects of its own.
    projectId: computer ? undefined : project?.id,
    startHere,
  });
  return isElsewhere ? startElsewhere : startHere;
}

/** Focuses the message box when the user comes back to this page, or asks for it. */
function useFocusOnReturn(composer: RefObject<HTMLTextAreaElement | null>): void {
  useEffect(() => {
    const focus = (): void => composer.current?.focus();
    const ends = [
      mainNavigation.onRevisited(focus),
      commandRegistry.register(RENDERER_COMMANDS.COMPOSER_FOCUS, focus),
    ];
    return () => disposeAll(ends);
  }, [composer]);
}

type Place = ReturnType<typeof usePlace>;

interface StartMenusProps {
  place: Place;
  background: CloudCapabilities | undefined;
}

function StartMenus({ place, background }: StartMenusProps) {
  const { workplace, setWorkplace, isElsewhere } = place;
  const [, setDraft] = useDraft(newTaskDraft);
  const hiddenEntries = useHiddenEntries('homepage');
  // Whoever has chosen another place before must be able to leave it.
  const hasPlaceMenu =
    isElsewhere || (background?.ready && !hiddenEntries.includes('taskEnvironmentSelect'));
  return (
    <>
      {!isElsewhere && <PermissionMenu />}
      {!isElsewhere && <Slot name="new-task-menus" />}
      {background && hasPlaceMenu && (
        <PlaceMenu
          capabilities={background}
          workplace={workplace}
          onChange={(chosen) => {
            // The project or folder counts again if the user changes their mind.
            const { isInBackground: _, computer: __, ...here } = workplace;
            setWorkplace({ ...here, ...chosen });
            // The models differ too.
            setDraft((now) => ({ ...now, modelLevel: undefined }));
          }}
        />
      )}
    </>
  );
}

/** Lets the user choose the project or folder, below the message box. */
function WorkplaceRow({ place, folders }: { place: Place; folders: WorkFolders }) {
  const { projects, workplace, setWorkplace, folder, isElsewhere } = place;
  const hiddenEntries = useHiddenEntries('homepage');
  // A chosen folder stays in sight, however it was chosen.
  const isWorkplaceHidden = hiddenEntries.includes('workspaceModeSelect') && !folder;
  return (
    <div className="mt-1.5 flex px-1">
      {workplace.isInBackground && (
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
  );
}

interface ModelChoiceProps {
  background: CloudCapabilities | undefined;
  workplace: Workplace;
}

/** Offers the models of the place where the task runs. */
function ModelChoice({ background, workplace }: ModelChoiceProps) {
  const { isInBackground, computer } = workplace;
  const [{ modelLevel }, setDraft] = useDraft(newTaskDraft);
  const choose = (next: string): void => setDraft((now) => ({ ...now, modelLevel: next }));
  // It uses its own model.
  if (computer) return null;
  if (!isInBackground) return <ModelMenu modelKey={modelLevel} onChange={choose} />;
  if (!background?.ready) return null;
  return <BackgroundModelMenu scope={background.scope} modeId={modelLevel} onChange={choose} />;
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
