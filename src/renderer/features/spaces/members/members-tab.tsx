import { UserPlus, X } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { spaceFailureText } from '#renderer/platform/spaces/failure-text.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import type { SpaceMember } from '#shared/spaces/records.ts';
import { NamedAvatar } from '../space-icon.tsx';
import { useSpace, useSpaceClient, useSpaceMembers, useSpacesChange } from '../use-spaces.ts';
import { MemberPicker } from './member-picker.tsx';

/** Shows who belongs to a space. Its owner adds and removes people. */
export default function MembersTab({ chat: { id: spaceId } }: PanelTabProps) {
  const client = useSpaceClient();
  const { userId } = useSpaceScope();
  const isOwner = useSpace(spaceId).data?.role === 'owner';
  const members = useSpaceMembers(spaceId);
  const people = members.data?.filter(({ kind }) => kind === 'person') ?? [];
  const [isAdding, setIsAdding] = useState(false);
  const removal = useSpacesChange((id: string) => client.removeMember(spaceId, id));
  const remove = async ({ id, name }: SpaceMember): Promise<void> => {
    const question = {
      title: t('spaces.members.remove.title', { name }),
      text: t('spaces.members.remove.text'),
      action: t('spaces.members.remove.action'),
      isDangerous: true,
    };
    if (await confirm(question)) removal.mutate(id);
  };
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto px-4 pt-2">
      {isOwner && (
        <Button icon={UserPlus} className="mb-3 self-start" onClick={() => setIsAdding(true)}>
          {t('spaces.members.add')}
        </Button>
      )}
      {members.isPending && <SkeletonLines label={t('design.loading')} />}
      {members.isLoadingError && (
        <ErrorState error={members.error} onRetry={() => void members.refetch()} />
      )}
      {people.length > 0 && (
        <List isLabelHidden label={t('spaces.members')}>
          {people.map((member) => {
            const { id, name, role, raw_status: status } = member;
            return (
              <ListRow
                key={id}
                picture={<NamedAvatar name={name} size={28} />}
                title={id === userId ? t('spaces.members.you', { name }) : name}
                text={t(status === undefined ? `spaces.role.${role}` : 'spaces.members.inactive')}
              >
                {isOwner && role !== 'owner' && (
                  <IconButton
                    icon={X}
                    label={t('spaces.members.remove', { name })}
                    disabled={removal.isPending}
                    onClick={() => void remove(member)}
                  />
                )}
              </ListRow>
            );
          })}
        </List>
      )}
      {isAdding && (
        <AddMembersDialog
          spaceId={spaceId}
          knownIds={people.map(({ id }) => id)}
          onClose={() => setIsAdding(false)}
        />
      )}
    </div>
  );
}

interface AddMembersDialogProps {
  spaceId: string;
  knownIds: readonly string[];
  onClose: () => void;
}

function AddMembersDialog({ spaceId, knownIds, onClose }: AddMembersDialogProps) {
  const client = useSpaceClient();
  const [chosenIds, setChosenIds] = useState<readonly string[]>([]);
  const add = useSpacesChange(() => client.addMembers(spaceId, chosenIds), { showsFailure: true });
  return (
    <FormDialog
      title={t('spaces.members.add')}
      description={t('spaces.members.add.text')}
      action={t('spaces.members.add.action')}
      isBusy={add.isPending}
      canSubmit={chosenIds.length > 0}
      error={add.error ? spaceFailureText(add.error) : undefined}
      onSubmit={() => add.mutate(undefined, { onSuccess: onClose })}
      onClose={onClose}
    >
      <MemberPicker knownIds={knownIds} chosenIds={chosenIds} onChange={setChosenIds} />
    </FormDialog>
  );
}
