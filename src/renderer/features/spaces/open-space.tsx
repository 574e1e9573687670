import { Ellipsis, LogOut, Pencil, Trash2, UserX } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { SpaceConversation } from '#renderer/platform/spaces/conversation/space-conversation.tsx';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { PanelLayout } from '#renderer/platform/tasks/panel-layout.tsx';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { Space } from '#shared/spaces/records.ts';
import { OpenTasks } from './open-tasks.tsx';
import { preloadSpaceTabs, spaceTabs } from './panel-tabs.ts';
import { SpaceDialog } from './space-dialog.tsx';
import { useSpaceAccess } from './use-space-access.ts';
import { useSpaceClient, useSpacesChange } from './use-spaces.ts';

/** Shows a space: its conversation, and beside it the files, members and assistants. */
export function OpenSpace({ spaceId }: { spaceId: string }) {
  const { space, hasEnded, error, retry } = useSpaceAccess(spaceId);
  const back = {
    label: t('spaces.title'),
    onClick: () => mainNavigation.navigate({ type: 'spaces' }),
  };
  if (space && !hasEnded) return <SpaceBody space={space} back={back} />;
  return (
    <>
      <MainHeader back={back} />
      {hasEnded && (
        <EmptyState icon={UserX} title={t('spaces.ended')} text={t('spaces.ended.text')}>
          <Button onClick={back.onClick}>{t('spaces.all')}</Button>
        </EmptyState>
      )}
      {!hasEnded && error !== null && <ErrorState error={error} onRetry={retry} />}
      {!hasEnded && error === null && <SkeletonLines label={t('design.loading')} />}
    </>
  );
}

interface SpaceBodyProps {
  space: Space;
  back: { label: string; onClick: () => void };
}

function SpaceBody({ space, back }: SpaceBodyProps) {
  const { id, name, conversation_id: conversationId } = space;
  const scope = useSpaceScope();
  const panelChat = useMemo(() => ({ id, hasPrivateWorkspace: false, isSpace: true }), [id]);
  const panel = useTaskPanel(id, panelChat);
  useEffect(preloadSpaceTabs, []);
  return (
    <PanelLayout chat={panelChat} subChatId={conversationId}>
      <MainHeader title={name} back={back} menu={<SpaceMenu space={space} />}>
        {spaceTabs.map(({ kind, title, icon }) => (
          <Button
            key={kind}
            kind="quiet"
            icon={icon}
            aria-label={t(title)}
            title={t(title)}
            onClick={() => panel.open({ kind, id: '' })}
          >
            <span className="@max-2xl/task:hidden">{t(title)}</span>
          </Button>
        ))}
      </MainHeader>
      <OpenTasks spaceId={id} />
      <SpaceConversation key={id} scope={scope} space={space} />
    </PanelLayout>
  );
}

/** Offers the owner to change or delete the space, and the others to leave it. */
function SpaceMenu({ space }: { space: Space }) {
  const { id, name, role } = space;
  const client = useSpaceClient();
  const [isEditing, setIsEditing] = useState(false);
  const end = useSpacesChange(async () => {
    await (role === 'owner' ? client.delete(id) : client.leave(id));
    mainNavigation.leave({ type: 'spaces', id }, { type: 'spaces' });
  });
  const ask = async (): Promise<void> => {
    const change = role === 'owner' ? 'delete' : 'leave';
    const question = {
      title: t(`spaces.${change}.title`, { name }),
      text: t(`spaces.${change}.text`),
      action: t(`spaces.${change}`),
      isDangerous: true,
    };
    if (await confirm(question)) end.mutate();
  };
  const entries =
    role === 'owner'
      ? [
          { label: t('spaces.edit'), icon: Pencil, onSelect: () => setIsEditing(true) },
          {
            label: t('spaces.delete'),
            icon: Trash2,
            isDangerous: true,
            onSelect: () => void ask(),
          },
        ]
      : [
          {
            label: t('spaces.leave'),
            icon: LogOut,
            isDangerous: true,
            onSelect: () => void ask(),
          },
        ];
  return (
    <>
      <Menu entries={entries}>
        <IconButton icon={Ellipsis} label={t('spaces.options')} disabled={end.isPending} />
      </Menu>
      {isEditing && <SpaceDialog space={space} onClose={() => setIsEditing(false)} />}
    </>
  );
}
