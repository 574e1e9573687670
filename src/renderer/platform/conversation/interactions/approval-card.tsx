import { ShieldQuestionMark } from 'lucide-react';
import { Fragment, type MouseEvent } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { KeyHint } from '#renderer/platform/design/key-hint.tsx';
import { ScrollBox } from '#renderer/platform/design/scroll-box.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';
import { useShortcut } from '../conversation/use-shortcut.ts';
import { findToolIcon } from '../steps/tool-icons.ts';
import { ApprovalSubject } from './approval-subject.tsx';
import { CommandIntent } from './command-intent.tsx';
import {
  type ApprovalCardProps,
  InteractionFrame,
} from '#renderer/platform/workbench/interaction-card.tsx';
import { useHasDraft, useIsReply, useTypedReply } from './typed-reply.ts';

type Approval = Extract<InteractionResponse, { kind: 'approval' }>;

/** Asks the user to approve or deny a tool call: first the exact call, then what is said about it. */
export function ApprovalCard({ interaction, count, isBusy, onRespond }: ApprovalCardProps) {
  const { interactionKey: toolUseId, surfaceDetails } = interaction;
  const { title, form, warning, taskCoverage } = surfaceDetails;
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
      icon={findToolIcon(surfaceDetails.icon) ?? ShieldQuestionMark}
      title={title}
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
      {form === 'message' && <Details interaction={interaction} />}
      <ApprovalSubject interaction={interaction} />
      <Notes interaction={interaction} />
      {warning && (
        <p className="selectable shrink-0 rounded-control bg-warning-soft px-3 py-2 wrap-anywhere text-warning">
          {warning}
        </p>
      )}
    </InteractionFrame>
  );
}

type NotesProps = Pick<ApprovalCardProps, 'interaction'>;

/** Shows what the application and the agent say about the call. Long notes take no room from the call itself. */
function Notes({ interaction }: NotesProps) {
  const { form, summary, reason, requester, taskCoverage } = interaction.surfaceDetails;
  const coverage = taskCoverage && t('interaction.taskCoverage', { coverage: taskCoverage });
  return (
    <>
      {form !== 'message' && <Details interaction={interaction} />}
      <ScrollBox className="max-h-36 shrink-0 text-small text-muted">
        <div className="flex flex-col gap-1">
          {[summary, reason && t('interaction.reason', { reason }), requester, coverage].map(
            (note) =>
              note && (
                <p key={note} className="selectable wrap-anywhere">
                  {note}
                </p>
              ),
          )}
          <CommandIntent interaction={interaction} />
        </div>
      </ScrollBox>
    </>
  );
}

/** Shows where the call goes and what it takes along, such as the recipients and attachments of a letter. */
function Details({ interaction }: NotesProps) {
  const { details = [] } = interaction.surfaceDetails;
  if (details.length === 0) return null;
  return (
    <ScrollBox className="max-h-36 shrink-0 text-small">
      <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-0.5 max-sm:grid-cols-1">
        {details.map(({ name, value }) => (
          <Fragment key={name + value}>
            {name && <dt className="font-medium text-muted">{name}</dt>}
            <dd className={classNames('selectable wrap-anywhere', !name && 'col-span-full')}>
              {value}
            </dd>
          </Fragment>
        ))}
      </dl>
    </ScrollBox>
  );
}
