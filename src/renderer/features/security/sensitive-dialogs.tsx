import { useMutation } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type {
  PendingSubmission,
  SensitiveCheck,
  SensitivePendingEvent,
} from '#shared/security/sensitive-checks.ts';

type Choice = 'protect' | 'plain' | 'refuse';

const submissionDecisions = { protect: 'encrypt', plain: 'plain', refuse: 'cancel' } as const;
const resultDecisions = { protect: 'protected', plain: 'plain', refuse: 'deny' } as const;

/** Asks about the messages and tool results that are held because of a secret, one at a time. */
export function SensitiveDialogs() {
  const { agent, settings } = useRpc();
  const [messages, setMessages] = useState<PendingSubmission[]>([]);
  const [results, setResults] = useState<SensitiveCheck[]>([]);
  useSubscription(agent.sensitivePending, undefined, {
    onData: (event: SensitivePendingEvent) =>
      setMessages((held) =>
        event.type === 'registered'
          ? [...held, event.snapshot]
          : held.filter(({ token }) => token !== event.token),
      ),
  });
  // What is settled while this is hidden is not announced. The subscription begins with what is still held.
  useEffect(() => () => setMessages([]), []);
  useSubscription(settings.onSensitiveResultRequests, undefined, { onData: setResults });
  const answer = useMutation({
    async mutationFn({
      check,
      choice,
    }: {
      check: PendingSubmission | SensitiveCheck;
      choice: Choice;
    }) {
      const { token, subChatId } = check;
      if (!('submissionId' in check))
        return settings.resolveSensitiveResult.mutate({ token, decision: resultDecisions[choice] });
      if (choice === 'refuse' && (await settings.denySensitiveSubmission.mutate({ token })))
        return true;
      return agent.resolveSensitiveDecision.mutate({
        subChatId,
        submissionId: check.submissionId,
        decision: submissionDecisions[choice],
      });
    },
  });
  const check = messages[0] ?? results[0];
  return check ? (
    <CheckDialog
      key={check.token}
      check={check}
      onChoose={(choice) => answer.mutate({ check, choice })}
    />
  ) : null;
}

function CheckDialog({
  check,
  onChoose,
}: {
  check: SensitiveCheck;
  onChoose: (choice: Choice) => void;
}) {
  const { source, count, preview, canProtect } = check;
  const explanation = t(
    canProtect ? 'securityCenter.check.text' : 'securityCenter.check.unprotectable',
  );
  const choices: Choice[] = canProtect ? ['refuse', 'plain', 'protect'] : ['refuse', 'plain'];
  return (
    <Dialog
      isOpen
      onClose={() => onChoose('refuse')}
      title={count > 0 ? t(`securityCenter.check.${source}`) : t('securityCenter.check.unchecked')}
      description={count > 0 ? explanation : t('securityCenter.check.unchecked.text')}
      footer={choices.map((choice) => (
        <Button
          key={choice}
          kind={choice === 'protect' ? 'primary' : 'secondary'}
          onClick={() => onChoose(choice)}
        >
          {t(`securityCenter.check.${source}.${choice}`)}
        </Button>
      ))}
    >
      {preview && (
        <p className="rounded-control bg-sunken p-3 font-mono text-small wrap-anywhere whitespace-pre-wrap">
          {preview}
        </p>
      )}
    </Dialog>
  );
}
