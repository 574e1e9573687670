import { useQuery } from '@tanstack/react-query';
import { X } from 'lucide-react';
import { useState } from 'react';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { Notebook } from '#shared/knowledge-bases/records.ts';
import { useKnowledgeBase } from '../knowledge-base-context.tsx';
import { useNotebookChange, useNotebookKeys } from '../use-notebook-change.ts';
import { mapMemberError } from './member-error.ts';

const roles = ['viewer', 'editor'] as const;

/** Shows who can use a knowledge base, and invites or removes people. */
export function MembersDialog({
  notebook: { id, title },
  onClose,
}: {
  notebook: Notebook;
  onClose: () => void;
}) {
  const { client } = useKnowledgeBase();
  const [email, setEmail] = useState('');
  const [role, setRole] = useState<(typeof roles)[number]>('viewer');
  const members = useQuery({
    queryKey: [...useNotebookKeys(), id, 'members'],
    queryFn: () => client.listMembers(id),
  });
  const invitation = useNotebookChange(() => client.addMember(id, email.trim(), role));
  const removal = useNotebookChange((userId: string) => client.removeMember(id, userId));
  const refusal = invitation.error ?? removal.error;
  const problem = refusal ? mapMemberError(refusal, t) : undefined;
  const listProblem = members.isError ? failureText(members.error) : undefined;
  const invite = (): void => {
    removal.reset();
    if (email.trim()) invitation.mutate(undefined, { onSuccess: () => setEmail('') });
  };
  return (
    <FormDialog
      title={`${t('knowledgeBase.members')} · ${title}`}
      description={t('knowledgeBase.membersDialog.text')}
      action={t('knowledgeBase.membersDialog.add')}
      isBusy={invitation.isPending}
      error={problem ?? listProblem}
      onSubmit={invite}
      onClose={onClose}
    >
      <List label={t('knowledgeBase.members')} isLabelHidden>
        {(members.data ?? []).map((member) => (
          <ListRow
            key={member.userId}
            title={member.name}
            text={t(`knowledgeBase.membersDialog.role.${member.role}`)}
          >
            {member.role !== 'owner' && (
              <IconButton
                icon={X}
                label={t('knowledgeBase.membersDialog.remove', { name: member.name })}
                onClick={() => {
                  invitation.reset();
                  removal.mutate(member.userId);
                }}
              />
            )}
          </ListRow>
        ))}
      </List>
      <div className="-mt-6 flex flex-wrap items-end gap-3">
        <div className="min-w-40 flex-1">
          <TextField
            label={t('knowledgeBase.membersDialog.email')}
            value={email}
            onChange={({ target }) => setEmail(target.value)}
          />
        </div>
        <Select
          label={t('knowledgeBase.membersDialog.access')}
          value={role}
          options={roles.map((value) => ({
            value,
            label: t(`knowledgeBase.membersDialog.role.${value}`),
          }))}
          onChange={setRole}
        />
      </div>
    </FormDialog>
  );
}
