import { ShieldQuestionMark } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { KeyHint } from '#renderer/platform/design/key-hint.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { useConversationPlace } from '../conversation/use-conversation.ts';
import { InteractionFrame, type InteractionCardProps } from './interaction-card.tsx';
import { useShortcut } from './use-shortcut.ts';

type Approval = Extract<InteractionResponse, { kind: 'approval' }>;

/** The agent may not do this by itself: says who wants what, and why. */
export function ApprovalCard({ interaction, count, isBusy, onRespond }: InteractionCardProps) {
  const { interactionKey: toolUseId, toolName, toolInput, approval } = interaction;
  const decide = (decision: Pick<Approval, 'approved' | 'scope'>): void => {
    if (!isBusy) onRespond({ kind: 'approval', toolUseId, ...decision });
  };
  useShortcut('mod+enter', () => decide({ approved: true }));
  useShortcut('escape', () => decide({ approved: false }));
  const { chat } = useConversationPlace();
  // Made for the task, its address tells the user nothing.
  const isOwnPlace = chat.hasPrivateWorkspace && approval?.directory === chat.worktreePath;
  const {
    title = toolName,
    requester,
    subject,
    directory,
    reason,
    warning,
    taskCoverage,
  } = approval ?? {};
  return (
    <InteractionFrame
      icon={ShieldQuestionMark}
      title={title}
      count={count}
      footer={
        <>
          <Button kind="quiet" onClick={() => decide({ approved: false })}>
            {t('interaction.deny')}
            <KeyHint shortcut="escape" />
          </Button>
          {taskCoverage && (
            <Button title={taskCoverage} onClick={() => decide({ approved: true, scope: 'task' })}>
              {t('interaction.approveForTask')}
            </Button>
          )}
          <Button kind="primary" isBusy={isBusy} onClick={() => decide({ approved: true })}>
            {t('interaction.approve')}
            <KeyHint shortcut="mod+enter" />
          </Button>
        </>
      }
    >
      {warning && (
        <p className="rounded-control bg-warning-soft px-3 py-2 text-warning">{warning}</p>
      )}
      <pre
        tabIndex={0}
        className="selectable max-h-48 shrink-0 overflow-auto rounded-control bg-sunken px-3 py-2 font-mono text-[13px] wrap-anywhere whitespace-pre-wrap"
      >
        {subject ?? JSON.stringify(toolInput, null, 2)}
      </pre>
      <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-0.5 text-small">
        <Fact name={t('interaction.requester')} value={requester} />
        {!isOwnPlace && <Fact name={t('interaction.directory')} value={directory} />}
        <Fact name={t('interaction.reason')} value={reason} />
        <Fact name={t('interaction.forTask')} value={taskCoverage} />
      </dl>
    </InteractionFrame>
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
