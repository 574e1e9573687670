import { useMutation } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { useConversationPlace, useConversationState } from '../conversation/use-conversation.ts';
import { ApprovalCard } from './approval-card.tsx';
import { BudgetCard } from './budget-card.tsx';
import { QuestionCard } from './question-card.tsx';

/** What the agent waits for, in front of everything else that one could do here. One thing at a time. */
export function InteractionPanel() {
  const interactions = useConversationState(({ interactions }) => interactions);
  const { agent } = useRpc();
  const { composer } = useConversationPlace();
  const respond = useMutation({
    ...agent.respond.mutationOptions(),
    // The buttons that had the focus are gone.
    onSuccess: () => composer.current?.focus(),
  });
  const [current] = interactions;
  if (!current) return null;
  const props = {
    interaction: current,
    count: interactions.length,
    isBusy: respond.isPending,
    onRespond: (response: InteractionResponse) => respond.mutate(response),
  };
  const key = current.interactionKey;
  if (current.kind === 'question') return <QuestionCard key={key} {...props} />;
  if (current.kind === 'budget') return <BudgetCard key={key} {...props} />;
  return <ApprovalCard key={key} {...props} />;
}
