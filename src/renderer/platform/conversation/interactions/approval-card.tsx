import { ShieldQuestionMark } from 'lucide-react';
import type { MouseEvent } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { KeyHint } from '#renderer/platform/design/key-hint.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';
import { useShortcut } from '../conversation/use-shortcut.ts';
import { findToolIcon } from '../steps/tool-icons.ts';
import { ApprovalSubject } from './approval-subject.tsx';
import { CommandIntent } from './command-intent.tsx';
import {
  InteractionFrame,
  type InteractionCardProps,
} from '#renderer/platform/workbench/interaction-card.tsx';
import { useHasDraft, useIsReply, useTypedReply } from './typed-reply.ts';

type Approval = Extract<InteractionResponse, { kind: 'approval' }>;

/** Asks the user to approve or deny a tool call: first what will change, then the exact call. */
export function ApprovalCard({ interaction, count, isBusy, onRespond }: InteractionCardProps) {
  const { interactionKey: toolUseId, toolName, surfaceDetails } = interaction;
  const {
    title = toolName,
    summary,
    reason,
    requester,
    warning,
    taskCoverage,
  } = surfaceDetails ?? {};
  const { composer } = useConversationContext();
  // A draft may be an objection, so no key approves while there is one.
  const hasDraft = useHasDraft();
  const hasObjection = useIsReply() && hasDraft;

  const decide = (decision: Pick<Approval, 'approved' | 'scope'>): void => {
    if (!isBusy) onRespond({ kind: 'approval', toolUseId, ...decision });
  };
  const approveByButton = (event: MouseEvent, scope?: 'task'): void => {
    const isFromKeyboard = event.detail === 0;
    if (!hasDraft || !isFromKeyboard) decide({ approved: true, scope });
  };
  const deny = (): void => decide({ approved: false });
  const denyWithDraft = (): void => composer.current?.form?.requestSubmit();

  useTypedReply((message) => ({ kind: 'approval', toolUseId, approved: false, message }));
  const approve = (): void => decide({ approved: true });
  useShortcut('mod+enter', hasDraft ? undefined : approve, { isOfCard: true });
  useShortcut('escape', deny, { isOfCard: true });
  return (
    <InteractionFrame
      icon={findToolIcon(surfaceDetails?.icon) ?? ShieldQuestionMark}
      title={title}
      requester={requester}
      count={count}
      footer={
        <>
          {hasObjection && (
            <p className="flex-1 text-small text-muted max-sm:basis-full">
              {t('interaction.draftHint')}
            </p>
          )}
          <Button
            kind={hasObjection ? 'primary' : 'quiet'}
            onClick={hasObjection ? denyWithDraft : deny}
          >
            {t('interaction.deny')}
            <KeyHint shortcut={hasObjection ? 'enter' : 'escape'} />
          </Button>
          {taskCoverage && (
            <Button title={taskCoverage} onClick={(event) => approveByButton(event, 'task')}>
              {t('interaction.approveForTask')}
            </Button>
          )}
          <Button
            kind={hasObjection ? 'secondary' : 'primary'}
            isBusy={isBusy}
            onClick={approveByButton}
          >
            {t('interaction.approve')}
            {!hasDraft && <KeyHint shortcut="mod+enter" />}
          </Button>
        </>
      }
    >
      {summary && <p className="selectable -mt-1.5 wrap-anywhere">{summary}</p>}
      {reason && reason !== title && (
        <p className="selectable -mt-1.5 wrap-anywhere">{t('interaction.reason', { reason })}</p>
      )}
      {warning && (
        <p className="rounded-control bg-warning-soft px-3 py-2 text-warning">{warning}</p>
      )}
      <CommandIntent interaction={interaction} />
      <ApprovalSubject interaction={interaction} />
      <Details interaction={interaction} />
    </InteractionFrame>
  );
}

function Details({ interaction }: Pick<InteractionCardProps, 'interaction'>) {
  const { directory, taskCoverage } = interaction.surfaceDetails ?? {};
  return (
    <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-0.5 text-small text-muted empty:hidden max-sm:grid-cols-1">
      <Detail name={t('interaction.directory')} value={directory} />
      <Detail name={t('interaction.approveForTask')} value={taskCoverage} />
    </dl>
  );
}

function Detail({ name, value }: { name: string; value: string | undefined }) {
  if (!value) return null;
  return (
    <>
      <dt className="font-medium">{name}</dt>
      <dd className="selectable wrap-anywhere">{value}</dd>
    </>
  );
}
