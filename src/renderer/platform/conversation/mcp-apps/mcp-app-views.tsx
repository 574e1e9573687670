import { lazy, Suspense, useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { ErrorBoundary } from '#renderer/platform/workbench/error-boundary.tsx';
import { resolveHostMcpPermissionInvocation } from '#shared/mcp/permission-invocation.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';

const McpAppCard = lazy(() => import('./mcp-app-card.tsx'));

/** Shows the views of those tool calls that have one. */
export function McpAppViews({ parts }: { parts: readonly MessagePart[] }) {
  const { isLocal } = useConversationContext().source;
  const calls = parts.filter(isToolPart).filter(isFinishedConnectorCall);
  return isLocal && calls.length > 0 && <KnownViews calls={calls} />;
}

function KnownViews({ calls }: { calls: readonly ToolPart[] }) {
  const { subChat } = useConversationContext();
  const [names, setNames] = useState<readonly string[]>([]);
  useSubscription(useRpc().embed.uiToolNames, undefined, { onData: setNames });
  return calls
    .filter(({ toolName, input }) =>
      names.includes(resolveHostMcpPermissionInvocation(toolName, input).toolName),
    )
    .map(({ toolCallId }) => (
      <ErrorBoundary key={toolCallId}>
        <Suspense>
          <McpAppCard subChatId={subChat.id} toolCallId={toolCallId} />
        </Suspense>
      </ErrorBoundary>
    ));
}

function isFinishedConnectorCall({ toolName, state }: ToolPart): boolean {
  return state === 'output-available' && toolName.startsWith('mcp__');
}
