import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ApiError } from '#shared/messages/api-error.ts';
import { describeApiError } from '#shared/messages/api-error-texts.ts';
import { hasAgentOutput } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { ChatModelMenu } from '../conversation/chat-model-menu.tsx';
import { useConversationContext, useConversationState } from '../conversation/use-conversation.ts';
import { useFailureActions } from '../use-failure-actions.ts';
import { useContinue } from '../use-send.ts';

/** Explains why a turn failed and offers the next step. */
export function FailureCard({ part }: { part: MessagePart }) {
  const actions = useFailureActions();
  const { isLocal, send } = useConversationContext().source;
  const goOn = useContinue();
  // Only the latest failure offers actions.
  const latest = useConversationState(({ rows }) => {
    const last = rows.at(-1);
    const isHere = last?.kind === 'answer-end' && last.message.parts.includes(part);
    return isHere ? last.message : undefined;
  });
  const isLatest = latest !== undefined;
  const { data: overrides } = useQuery(
    useRpc().texts.getApiErrorOverrides.queryOptions({
      key: part.type === 'api-error' ? part.errorKey : '',
      language: useAtomValue(languageAtom),
    }),
  );
  if (part.type !== 'api-error') {
    const isText = part.type === 'error' || part.type === 'auth-error';
    const text = isText ? part.errorText : '';
    return <Card title={t('chat.failed')} text={text} isLatest={isLatest} />;
  }
  const { title, message, detail, buttons } = describeApiError(t, part, overrides);
  if (overrides?.link !== undefined) {
    const { link } = overrides;
    return (
      <Card title={title} text={message} isLatest={isLatest}>
        {link && <Button onClick={() => void openExternal(link.url)}>{link.name}</Button>}
      </Card>
    );
  }
  return (
    <Card
      title={title}
      text={message}
      detail={detail}
      details={overrides?.hasDetails ? identifyFailure(part) : undefined}
      isLatest={isLatest}
    >
      {send &&
        goOn &&
        hasAgentOutput(latest) &&
        buttons.some(({ action }) => action === 'retry') && (
          <Button onClick={goOn}>{t('chat.continue')}</Button>
        )}
      {isLatest &&
        isLocal &&
        buttons.map(({ action, label }) =>
          action === 'switch-model' ? (
            <ChatModelMenu key={action} />
          ) : (
            actions[action] && (
              <Button
                key={action}
                onClick={({ detail }) => {
                  if (detail <= 1) actions[action]?.();
                }}
              >
                {label}
              </Button>
            )
          ),
        )}
    </Card>
  );
}

function identifyFailure({ errorCode, failureSource, requestId }: ApiError): string {
  const status = failureSource?.httpStatus;
  return [
    t('chat.failure.code', { code: String(errorCode) }),
    status && t('chat.failure.status', { status: String(status) }),
    requestId && t('chat.failure.request', { id: requestId }),
  ]
    .filter(Boolean)
    .join(' · ');
}

interface CardProps {
  title: string;
  text: string;
  detail?: string;
  /** What identifies the failure for the support. */
  details?: string;
  isLatest: boolean;
  children?: ReactNode;
}

function Card({ title, text, detail, details, isLatest, children }: CardProps) {
  return (
    <section
      role={isLatest ? 'alert' : undefined}
      className={classNames(
        'my-2 flex flex-wrap items-center gap-x-4 gap-y-3 rounded-card border border-line px-4 py-3',
        isLatest && 'bg-danger-soft',
      )}
    >
      <div className="flex min-w-60 flex-1 gap-3">
        <TriangleAlert size={16} className="mt-0.5 text-danger" aria-hidden />
        <div className="selectable">
          <h2 className="font-medium">{title}</h2>
          <p className="text-muted">{text}</p>
          {detail && <p className="mt-1 text-small text-faint">{detail}</p>}
          {details && <p className="mt-1 text-small text-faint">{details}</p>}
        </div>
      </div>
      <div className="flex gap-1 empty:hidden">{children}</div>
    </section>
  );
}
