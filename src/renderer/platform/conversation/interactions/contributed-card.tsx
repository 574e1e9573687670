import { type ComponentType, Suspense } from 'react';
import type { ApprovalCardProps } from '#renderer/platform/workbench/interaction-card.tsx';
import { useShortcut } from '../conversation/use-shortcut.ts';
import { useTypedReply } from './typed-reply.ts';

/** Shows another feature's confirmation card. Escape or a typed reply denies it, like any approval. */
export function ContributedCard({
  component: Card,
  ...props
}: ApprovalCardProps & { component: ComponentType<ApprovalCardProps> }) {
  const toolUseId = props.interaction.interactionKey;
  const denial = { kind: 'approval', toolUseId, approved: false } as const;
  useTypedReply((message) => ({ ...denial, message }));
  useShortcut('escape', () => props.onRespond(denial), { isOfCard: true });
  return (
    <Suspense>
      <Card {...props} />
    </Suspense>
  );
}
