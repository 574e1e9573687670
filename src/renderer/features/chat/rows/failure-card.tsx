import { useAtomValue } from 'jotai';
import { TriangleAlert } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { describeApiError } from '#shared/messages/api-error-texts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { useFailureActions } from '../use-failure-actions.ts';

/** Why an answer could not be finished, and what helps. */
export function FailureCard({ part }: { part: MessagePart }) {
  const language = useAtomValue(languageAtom);
  const actions = useFailureActions();
  if (part.type !== 'api-error') {
    const text = 'errorText' in part ? part.errorText : undefined;
    return <Card title={t('chat.failed')} text={text ?? ''} />;
  }
  const { title, message, buttons } = describeApiError(language, part);
  const offered = buttons.flatMap(({ action, label }) => {
    const run = actions[action];
    return run ? [{ label, run }] : [];
  });
  return (
    <Card title={title} text={message}>
      {offered.map(({ label, run }, index) => (
        <Button key={label} kind={index === 0 ? 'secondary' : 'quiet'} onClick={run}>
          {label}
        </Button>
      ))}
    </Card>
  );
}

function Card(props: { title: string; text: string; children?: React.ReactNode }) {
  return (
    <section
      role="alert"
      className="my-2 flex flex-wrap items-center gap-x-4 gap-y-3 rounded-card border border-line bg-danger-soft px-4 py-3"
    >
      <div className="flex min-w-60 flex-1 gap-3">
        <TriangleAlert size={16} className="mt-0.5 text-danger" aria-hidden />
        <div className="selectable">
          <h3 className="font-medium">{props.title}</h3>
          <p className="text-muted">{props.text}</p>
        </div>
      </div>
      <div className="flex gap-1 empty:hidden">{props.children}</div>
    </section>
  );
}
