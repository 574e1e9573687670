import { useMutation } from '@tanstack/react-query';
import { UserHooksNotice } from '#renderer/platform/composer/user-hooks.tsx';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { useConversationContext, useConversationState } from '../conversation/use-conversation.ts';
import { ApprovalCard } from './approval-card.tsx';
import { BudgetCard } from './budget-card.tsx';
import { ContributedCard } from './contributed-card.tsx';
import { QuestionCard } from './question-card.tsx';

/** Shows the oldest pending question or approval. */
export function InteractionPanel() {
  const interactions = useConversationState(({ interactions }) => interactions);
  const { composer, conversation, source } = useConversationContext();
  const respond = useMutation({
    mutationFn: async (response: InteractionResponse) => source.interactions?.respond(response),
    onSuccess(isDelivered) {
      // The focused button disappears with the card.
      composer.current?.focus();
      // The window has missed that this was settled elsewhere.
      if (!isDelivered) void conversation.open();
    },
  });
  const [current] = interactions;
  if (!current) return source.isLocal && <UserHooksNotice />;
  const props = {
    interaction: current,
    count: interactions.length,
    isBusy: respond.isPending,
    onRespond: (response: InteractionResponse) => respond.mutate(response),
  };
  const key = current.interactionKey;
  if (current.kind === 'question') return <QuestionCard key={key} {...props} />;
  if (current.kind === 'budget') return <BudgetCard key={key} {...props} />;
  const card = contributionRegistry
    .list('confirmationCards')
    .find(({ presentation }) => presentation === current.payload?.presentation);
  if (card)
    return (
      <ContributedCard key={key} component={card.component} {...props} interaction={current} />
    );
  return <ApprovalCard key={key} {...props} interaction={current} />;
}
