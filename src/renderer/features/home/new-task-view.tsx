import { useQuery } from '@tanstack/react-query';
import { FileChartColumn, FolderTree, Globe, Mail, type LucideIcon } from 'lucide-react';
import { useRef, useState } from 'react';
import { Composer } from '#renderer/features/composer/composer.tsx';
import { ModelMenu } from '#renderer/features/composer/model-menu.tsx';
import { PermissionMenu } from '#renderer/features/composer/permission-menu.tsx';
import { useIdentityReading, useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import type { TextKey } from '#shared/locale/translate.ts';
import { newTaskDraft, useSuggestedText } from './suggested-text.ts';
import { useStartTask } from './use-start-task.ts';
import { useWorkFolders } from './use-work-folders.ts';
import { useWorkplace } from './use-workplace.ts';
import { WorkplaceMenu } from './workplace-menu.tsx';

interface Starter {
  icon: LucideIcon;
  title: TextKey;
  prompt: TextKey;
  /** It speaks of "this folder". */
  isAboutFolder?: boolean;
}

const starters: readonly Starter[] = [
  {
    icon: FileChartColumn,
    title: 'home.starter.report',
    prompt: 'home.starter.report.prompt',
    isAboutFolder: true,
  },
  {
    icon: FolderTree,
    title: 'home.starter.tidy',
    prompt: 'home.starter.tidy.prompt',
    isAboutFolder: true,
  },
  { icon: Globe, title: 'home.starter.research', prompt: 'home.starter.research.prompt' },
  { icon: Mail, title: 'home.starter.letter', prompt: 'home.starter.letter.prompt' },
];

export function NewTaskView({ view }: { view: MainView<'new-chat'> }) {
  const { localProjectId } = view;
  // With the focus in the composer again.
  return <NewTask key={localProjectId} localProjectId={localProjectId} />;
}

function NewTask({ localProjectId }: { localProjectId: string | undefined }) {
  const { chats, localProjects } = useRpc();
  const projects = useQuery(localProjects.list.queryOptions()).data ?? [];
  const [workplace, setWorkplace] = useWorkplace(localProjectId);
  const project = projects.find(({ id }) => id === workplace.localProjectId);
  const folder = project?.rootPaths[0] ?? workplace.folder;
  const [modelLevel, setModelLevel] = useState<string>();
  const composer = useRef<HTMLTextAreaElement>(null);
  const suggest = useSuggestedText(composer);
  const folders = useWorkFolders((chosen) => {
    setWorkplace({ folder: chosen });
    composer.current?.focus();
  });
  const start = useStartTask(workplace, modelLevel);
  return (
    <>
      <MainHeader />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto px-4 pb-12">
        <div className="mx-auto my-auto w-full max-w-[43rem]">
          <h1 className="mb-6 text-center text-[26px]/9 font-semibold text-balance">
            <Greeting />
          </h1>
          <Composer
            ref={composer}
            isLarge
            conversation={newTaskDraft}
            placeholder={t('composer.newTask')}
            directory={folder}
            onSend={start}
            onUpload={async (upload) => {
              const { subChatId } = await chats.getOrCreateSessionDraft.mutate({});
              return chats.saveUpload.mutate({ subChatId, ...upload });
            }}
            startMenus={<PermissionMenu />}
            endMenus={<ModelMenu modelKey={modelLevel} onChange={setModelLevel} />}
          />
          <div className="mt-1.5 flex px-1">
            <WorkplaceMenu
              projects={projects}
              folders={folders}
              workplace={workplace}
              onChange={setWorkplace}
            />
          </div>
          <ul className="mt-6 grid gap-2 sm:grid-cols-2">
            {starters.map(({ icon: Icon, title, prompt, isAboutFolder }) => (
              <li key={title}>
                <button
                  type="button"
                  className="flex h-11 w-full items-center gap-3 rounded-card border border-line px-3.5 text-left text-muted transition-colors hover:border-line-strong hover:text-ink"
                  onClick={() => {
                    suggest(t(prompt));
                    if (isAboutFolder && !folder) folders.browse();
                  }}
                >
                  <Icon size={16} aria-hidden />
                  <span className="truncate">{t(title)}</span>
                </button>
              </li>
            ))}
          </ul>
        </div>
      </div>
    </>
  );
}

function Greeting() {
  const reading = useIdentityReading();
  const name = reading.kind === 'known' ? reading.account.username : undefined;
  return name ? t('home.greeting.name', { name }) : t('home.greeting');
}
