import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { readFormUri } from '#shared/embedded-apps/forms.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { Suspense } from 'react';
import { useConversationContext } from '../conversation/use-conversation.ts';

const FormCard = lazyWithTexts(() => import('./form-card.tsx'));

/** Shows the forms with which applications have answered the tool calls. */
export function FormViews({ parts }: { parts: readonly MessagePart[] }) {
  const { isLocal } = useConversationContext().source;
  if (!isLocal) return null;
  return parts
    .filter(isToolPart)
    .filter(({ output }) => readFormUri(output) !== undefined)
    .map(({ toolCallId }) => (
      <ErrorBoundary key={toolCallId}>
        <Suspense>
          <FormCard toolCallId={toolCallId} />
        </Suspense>
      </ErrorBoundary>
    ));
}
