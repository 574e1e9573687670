import { useQueryClient } from '@tanstack/react-query';
import { FolderOpen, ListTodo, Plug } from 'lucide-react';
import { useState } from 'react';
import {
  draftInTask,
  insertSuggestion,
  useDraftAccess,
} from '#renderer/platform/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SpaceConversation } from '#renderer/platform/spaces/conversation/space-conversation.tsx';
import type { SpaceControls } from '#renderer/platform/spaces/conversation/space-actions.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { PanelLayout } from '#renderer/platform/tasks/panel-layout.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { AssistantProfile } from '#shared/spaces/assistant.ts';
import { createAssistantActions } from './assistant-actions.ts';
import { ExecutionNotice } from './execution-notice.tsx';
import { connectorsTab, filesTab, tasksTab } from './resources/tabs.ts';
import { createTracking } from './tracking.ts';
import { profileQuery, useAssistantClient } from './use-profile.ts';

const resources = [
  { tab: filesTab, icon: FolderOpen, label: 'personalAssistant.files' },
  { tab: connectorsTab, icon: Plug, label: 'personalAssistant.connectors' },
  { tab: tasksTab, icon: ListTodo, label: 'personalAssistant.tasks' },
] as const;

interface PersonalAssistantPanelProps {
  /** Key the component by its space. */
  profile: AssistantProfile & Required<Pick<AssistantProfile, 'assistant'>>;
}

/** Shows the conversation with the assistant, and beside it what belongs to the assistant. */
export function PersonalAssistantPanel({ profile }: PersonalAssistantPanelProps) {
  const { space_id: id, conversation_id, can_execute: canExecute } = profile.assistant;
  const name = profile.profile?.name ?? t('personalAssistant.title');
  const scope = useSpaceScope();
  const createActions = useCreateActions();
  const panel = useTaskPanel(id, { isSpace: true });
  const [space] = useState({ id, conversation_id, kind: 'assistant' as const });
  const [chat] = useState({ id, hasPrivateWorkspace: false, isSpace: true });
  return (
    <PanelLayout chat={chat} subChatId={conversation_id}>
      <MainHeader title={name}>
        {resources.map(({ tab, icon, label }) => (
          <IconButton key={tab.kind} icon={icon} label={t(label)} onClick={() => panel.open(tab)} />
        ))}
      </MainHeader>
      <ExecutionNotice canExecute={canExecute} />
      <SpaceConversation scope={scope} space={space} createActions={createActions}>
        <Greeting name={name} draftName={draftInTask(id, conversation_id, false)} />
      </SpaceConversation>
    </PanelLayout>
  );
}

const examples = [
  'personalAssistant.start.plan',
  'personalAssistant.start.document',
  'personalAssistant.start.table',
] as const;

/** Welcomes the user as long as there are no messages, with examples that the user can change before sending. */
function Greeting({ name, draftName }: { name: string; draftName: string }) {
  const draft = useDraftAccess(draftName);
  const write = (text: string): void => {
    draft.change((now) => insertSuggestion(now, { text, mentions: [] }));
    void commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_FOCUS);
  };
  return (
    <div className="m-auto w-full max-w-[49rem] px-6 py-8 max-sm:px-4.5">
      <h2 className="text-title font-semibold">{t('personalAssistant.start.title', { name })}</h2>
      <p className="mt-1 max-w-lg text-muted">{t('personalAssistant.start.text')}</p>
      <div className="mt-4 flex flex-wrap gap-2">
        {examples.map((example) => (
          <Button key={example} size="small" onClick={() => write(t(example))}>
            {t(example)}
          </Button>
        ))}
      </div>
    </div>
  );
}

function useCreateActions() {
  const session = usePageSession();
  const client = useAssistantClient();
  const scope = useSpaceScope();
  const queryClient = useQueryClient();
  const { personalAssistant } = session.rpc;
  const { queryKey } = profileQuery(client, scope, personalAssistant);
  return (controls: SpaceControls) =>
    createAssistantActions({
      ...controls,
      track: createTracking(personalAssistant),
      isCurrent: () => session.isCurrent(),
      canExecute: () => queryClient.getQueryData(queryKey)?.assistant?.can_execute ?? false,
    });
}
