import { useAtomValue } from 'jotai';
import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { describeApiError } from '#shared/messages/api-error-texts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { ChatModelMenu } from '../conversation/chat-model-menu.tsx';
import { useConversationState } from '../conversation/use-conversation.ts';
import { useFailureActions } from '../use-failure-actions.ts';

/** Why an answer could not be finished, and what helps. */
export function FailureCard({ part }: { part: MessagePart }) {
  const language = useAtomValue(languageAtom);
  const actions = useFailureActions();
  // Later it is only history.
  const isLatest = useConversationState(({ rows }) => {
    const last = rows.at(-1);
    return last?.kind === 'answer-end' && last.message.parts.includes(part);
  });
  if (part.type !== 'api-error') {
    const isText = part.type === 'error' || part.type === 'auth-error';
    return <Card title={t('chat.failed')} text={isText ? part.errorText : ''} />;
  }
  const { title, message, buttons } = describeApiError(language, part);
  return (
    <Card title={title} text={message}>
      {isLatest &&
        buttons.map(({ action, label }) =>
          action === 'switch-model' ? (
            <ChatModelMenu key={action} />
          ) : (
            actions[action] && (
              <Button key={action} onClick={actions[action]}>
                {label}
              </Button>
            )
          ),
        )}
    </Card>
  );
}

function Card(props: { title: string; text: string; children?: ReactNode }) {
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
