import { useMutation, useQuery } from '@tanstack/react-query';
import { Globe } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { RadioList } from '#renderer/platform/design/radio-list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { ApprovalSubject } from '#renderer/platform/conversation/interactions/approval-subject.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  type ApprovalCardProps,
  InteractionFrame,
} from '#renderer/platform/workbench/interaction-card.tsx';
import { confirmationPayloadSchema, listAllowedModes } from '#shared/pages/access.ts';
import { MemberPicker } from './member-picker.tsx';

/** Asks whether to publish a page, and who may open it. A new page starts with the narrowest choice. */
export default function PublishCard({ interaction, count, onRespond }: ApprovalCardProps) {
  const { interactionKey: toolCallId, subChatId, surfaceDetails } = interaction;
  const { sessionId, turnId, current } = confirmationPayloadSchema.parse(interaction.payload);
  const reference = { toolCallId, subChatId, sessionId, turnId };
  const { pages } = useRpc();
  const context = useQuery(pages.getConfirmationContext.queryOptions(reference));
  const publish = useMutation(pages.confirm.mutationOptions());
  const [chosen, setChosen] = useState(current?.accessMode);
  const [members, setMembers] = useState(current?.accessMembers ?? []);

  const modes = context.data ? listAllowedModes(context.data) : [];
  const mode = modes.find((each) => each === chosen) ?? modes[0];
  const data = { access_mode: mode, access_members: mode === 'members' ? members : [] };
  const deny = () => onRespond({ kind: 'approval', toolUseId: toolCallId, approved: false });
  return (
    <InteractionFrame
      icon={Globe}
      title={surfaceDetails.title}
      count={count}
      footer={
        <>
          <Button onClick={deny}>{t('pages.confirm.deny')}</Button>
          <Button
            kind="primary"
            isBusy={publish.isPending}
            disabled={!mode || (mode === 'members' && members.length === 0)}
            onClick={() => publish.mutate({ ...reference, data })}
          >
            {t('pages.confirm.action')}
          </Button>
        </>
      }
    >
      <p className="-mt-1.5">{surfaceDetails.summary}</p>
      <ApprovalSubject interaction={interaction} />
      {context.isPending && <SkeletonLines label={t('design.loading')} />}
      {context.isError && (
        <ErrorState error={context.error} onRetry={() => void context.refetch()} />
      )}
      {context.data && !mode && <Notice tone="warning">{t('pages.confirm.noModes')}</Notice>}
      {mode && (
        <div>
          <h3 className="mb-1.5 font-medium">{t('pages.confirm.who')}</h3>
          <RadioList
            label={t('pages.confirm.who')}
            value={mode}
            choices={modes.map((value) => ({ value, title: t(`pages.access.${value}`) }))}
            onChange={setChosen}
          />
        </div>
      )}
      {mode === 'members' && (
        <MemberPicker
          reference={reference}
          ownerId={context.data?.owner.userId}
          selected={members}
          onChange={setMembers}
        />
      )}
    </InteractionFrame>
  );
}
