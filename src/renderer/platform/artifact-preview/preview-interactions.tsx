import { createContext, useEffect, useRef, type ReactNode } from 'react';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';
import { useRpc } from '../identity/page-context.ts';

interface InteractionRequest {
  kind: string;
  toolUseId: string;
}

type PendingEntry = Pick<PendingInteraction, 'subChatId' | 'kind' | 'interactionKey'> & {
  chatId: string;
};

/** Returns whether the conversation still waits for the answer that the request gives. */
export function isPreviewInteractionPending(
  chatId: string,
  subChatId: string,
  request: InteractionRequest,
  entries: readonly PendingEntry[],
): boolean {
  return entries.some(
    (entry) =>
      entry.chatId === chatId &&
      entry.subChatId === subChatId &&
      entry.interactionKey === request.toolUseId &&
      answersKind(request.kind, entry.kind),
  );
}

function answersKind(requested: string, pending: PendingInteraction['kind']): boolean {
  if (requested === 'budget' || requested === 'repeated-tool') return pending === requested;
  if (requested === 'ask-user-question-auto-select') return pending === 'question';
  return pending !== 'budget' && pending !== 'repeated-tool';
}

type PreviewResponse =
  | InteractionResponse
  | { kind: 'ask-user-question-auto-select'; toolUseId: string }
  | (Omit<Extract<InteractionResponse, { kind: 'approval' }>, 'kind'> & { kind: 'repeated-tool' });

export const PreviewInteractionContext = createContext<
  { respond: (request: PreviewResponse) => Promise<unknown> } | undefined
>(undefined);

interface ProviderProps {
  chatId: string;
  subChatId: string;
  isCurrent: () => boolean;
  children: ReactNode;
}

/** Lets the cards inside a preview answer the agent's questions and approvals. */
export function ArtifactPreviewInteractionProvider(props: ProviderProps) {
  const { chatId, subChatId, isCurrent, children } = props;
  const { agent } = useRpc();
  const mountedFor = useRef<string>(undefined);
  useEffect(() => {
    mountedFor.current = subChatId;
    return () => (mountedFor.current = undefined);
  }, [subChatId]);

  const assertCurrent = (): void => {
    if (mountedFor.current === subChatId && isCurrent()) return;
    throw new Error('Artifact preview interaction source changed');
  };
  const deliver = (request: PreviewResponse): Promise<unknown> => {
    if (request.kind === 'ask-user-question-auto-select') {
      return agent.disableQuestionAutoSelect.mutate({ toolUseId: request.toolUseId });
    }
    return agent.respond.mutate(
      request.kind === 'repeated-tool' ? { ...request, kind: 'approval' } : request,
    );
  };
  const respond = async (request: PreviewResponse): Promise<unknown> => {
    assertCurrent();
    const pending = await agent.getPendingInteractions.query({ subChatId });
    assertCurrent();
    const entries = pending.map((entry) => ({ ...entry, chatId }));
    if (!isPreviewInteractionPending(chatId, subChatId, request, entries)) {
      throw new Error('Artifact preview interaction is no longer pending');
    }
    const answer = await deliver(request);
    assertCurrent();
    return answer;
  };
  return <PreviewInteractionContext value={{ respond }}>{children}</PreviewInteractionContext>;
}
