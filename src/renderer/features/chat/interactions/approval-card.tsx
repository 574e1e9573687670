import { ShieldQuestionMark } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { KeyHint } from '#renderer/platform/design/key-hint.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { ApprovalSubject } from './approval-subject.tsx';
import { InteractionFrame, type InteractionCardProps } from './interaction-card.tsx';
import { ObjectionField } from './objection-field.tsx';
import { useShortcut } from './use-shortcut.ts';

type Approval = Extract<InteractionResponse, { kind: 'approval' }>;

/** The agent may not do this by itself: says who wants what, and why. */
export function ApprovalCard({ interaction, count, isBusy, onRespond }: InteractionCardProps) {
  const { interactionKey: toolUseId, toolName, surfaceDetails } = interaction;
  const { title = toolName, requester, warning, taskCoverage } = surfaceDetails ?? {};
  const [objection, setObjection] = useState('');
  // Whoever writes what is wrong with it does not want it.
  const canApprove = objection.trim() === '';
  const decide = (decision: Pick<Approval, 'approved' | 'scope' | 'message'>): void => {
    if (!isBusy) onRespond({ kind: 'approval', toolUseId, ...decision });
  };
  const deny = (): void => decide({ approved: false, message: objection.trim() || undefined });
  useShortcut('mod+enter', () => canApprove && decide({ approved: true }));
  useShortcut('escape', deny);
  return (
    <InteractionFrame
      icon={ShieldQuestionMark}
      title={title}
      requester={requester}
      count={count}
      footer={
        <>
          <ObjectionField value={objection} onChange={setObjection} onSubmit={deny} />
          <Button kind={canApprove ? 'quiet' : 'secondary'} onClick={deny}>
            {t('interaction.deny')}
            <KeyHint shortcut={canApprove ? 'escape' : 'enter'} />
          </Button>
          {taskCoverage && (
            <Button
              title={taskCoverage}
              disabled={!canApprove}
              onClick={() => decide({ approved: true, scope: 'task' })}
            >
              {t('interaction.approveForTask')}
            </Button>
          )}
          <Button
            kind="primary"
            disabled={!canApprove}
            isBusy={isBusy}
            onClick={() => decide({ approved: true })}
          >
            {t('interaction.approve')}
            <KeyHint shortcut="mod+enter" />
          </Button>
        </>
      }
    >
      {warning && (
        <p className="rounded-control bg-warning-soft px-3 py-2 text-warning">{warning}</p>
      )}
      <ApprovalSubject interaction={interaction} />
      <Facts interaction={interaction} />
    </InteractionFrame>
  );
}

function Facts({ interaction }: Pick<InteractionCardProps, 'interaction'>) {
  const { subject, directory, reason, taskCoverage } = interaction.surfaceDetails ?? {};
  return (
    <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-0.5 text-small empty:hidden">
      <Fact name={t('interaction.reason')} value={reason === subject ? undefined : reason} />
      <Fact name={t('interaction.directory')} value={directory} />
      <Fact name={t('interaction.approveForTask')} value={taskCoverage} />
    </dl>
  );
}

function Fact({ name, value }: { name: string; value: string | undefined }) {
  if (!value) return null;
  return (
    <>
      <dt className="text-muted">{name}</dt>
      <dd className="selectable wrap-anywhere">{value}</dd>
    </>
  );
}
