import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useMemo, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSpaceCapabilities } from '#renderer/platform/spaces/use-space-capabilities.ts';
import { useSpaceRequest } from '#renderer/platform/spaces/use-space-request.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { useSpaceKey } from '../use-spaces.ts';
import { renderAssistantAvatar } from './assistant-avatar.tsx';
import { AssistantDetails } from './assistant-details.tsx';
import { useSpaceConnectors } from './connectors/use-space-connectors.ts';
import { TeamAssistantPanel, useTeamAssistantPanel } from './panel-context.tsx';

/** Lists the assistants of a space, and shows what each of them does and can. */
export default function AssistantsTab({ chat: { id } }: PanelTabProps) {
  const scope = useSpaceScope();
  const { skillHub } = useSpaceCapabilities();
  const connectors = useSpaceConnectors(id);
  const space = useMemo(() => ({ id, scope }), [id, scope]);
  return (
    <TeamAssistantPanel
      identityKey={usePageSession().scope.identityKey}
      locale={useAtomValue(languageAtom)}
      queryClient={useQueryClient()}
      request={useSpaceRequest()}
      space={space}
      connectors={skillHub ? connectors : undefined}
    >
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto px-4 pt-2">
        <Roster />
      </div>
    </TeamAssistantPanel>
  );
}

function Roster() {
  const { space } = useTeamAssistantPanel();
  const [openId, setOpenId] = useState<string>();
  const roster = useQuery({
    queryKey: [...useSpaceKey(space.id), 'assistants'],
    queryFn: async ({ signal }) => {
      const [members, assistants] = await Promise.all([
        space.listMembers(space.id, signal),
        space.listAssistants(signal),
      ]);
      return members.flatMap((member) => {
        const assistant = assistants.find(({ id }) => id === member.id);
        return assistant ? [{ ...assistant, permissions: member.permissions }] : [];
      });
    },
    refetchOnMount: 'always',
  });
  if (roster.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (roster.isLoadingError)
    return <ErrorState error={roster.error} onRetry={() => void roster.refetch()} />;
  const assistants = roster.data;
  const only = assistants.length === 1 ? assistants[0] : undefined;
  const open = assistants.find(({ id }) => id === openId) ?? only;
  if (open) {
    return (
      <>
        {!only && (
          <Button kind="quiet" className="self-start" onClick={() => setOpenId(undefined)}>
            {t('spaces.back')}
          </Button>
        )}
        <AssistantDetails key={open.id} assistant={open} />
      </>
    );
  }
  return (
    <List isLabelHidden label={t('spaces.assistants')}>
      {assistants.map((assistant) => (
        <ListRow
          key={assistant.id}
          picture={renderAssistantAvatar({ assistant, size: 'xl', context: 'roster' })}
          title={assistant.name}
          text={assistant.description}
          onOpen={() => setOpenId(assistant.id)}
        />
      ))}
    </List>
  );
}
