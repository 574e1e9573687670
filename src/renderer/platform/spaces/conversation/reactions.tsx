import {
  Check,
  Eye,
  Heart,
  Laugh,
  type LucideIcon,
  PartyPopper,
  SmilePlus,
  ThumbsUp,
} from 'lucide-react';
import type { ShownMessage } from '#renderer/platform/conversation/conversation/shown-message.ts';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { ConversationMessage } from '../watch/conversation-messages.ts';
import { useSpaceContext, useSpaceMessage } from './space-context.ts';
import { useChangeMessage } from './use-message-commands.ts';

interface Reaction {
  icon: LucideIcon;
  label: LabelKey;
}

/** The reactions on offer. They have icons, because not every system has a font with emoji. */
const reactions = new Map<string, Reaction>([
  ['👍', { icon: ThumbsUp, label: 'spaceChat.react.agree' }],
  ['❤️', { icon: Heart, label: 'spaceChat.react.love' }],
  ['😄', { icon: Laugh, label: 'spaceChat.react.laugh' }],
  ['🎉', { icon: PartyPopper, label: 'spaceChat.react.celebrate' }],
  ['👀', { icon: Eye, label: 'spaceChat.react.look' }],
  ['✅', { icon: Check, label: 'spaceChat.react.done' }],
]);

/** Lets members react to a message. The personal assistant would not see it. */
export function ReactionMenu({ message }: { message: ConversationMessage }) {
  const { space, scope } = useSpaceContext();
  const change = useChangeMessage(message);
  if (space.kind !== 'team') return null;
  return (
    <Menu
      entries={Array.from(reactions, ([emoji, { icon, label }]) => {
        const isSet = hasReacted(message, emoji, scope.userId);
        return {
          icon,
          label: t(label),
          isChecked: isSet,
          onSelect: () => change.mutate({ kind: 'react', emoji, isSet: !isSet }),
        };
      })}
    >
      <IconButton icon={SmilePlus} label={t('spaceChat.react')} size="small" />
    </Menu>
  );
}

export function AnswerReactions({ message: { id } }: { message: ShownMessage }) {
  const message = useSpaceMessage(id);
  return message && <Reactions message={message} />;
}

/** Shows the reactions to a message. A click adds the user's own, or takes it back. */
export function Reactions({ message }: { message: ConversationMessage }) {
  const { scope } = useSpaceContext();
  const change = useChangeMessage(message);
  const given = message.reactions.filter(({ memberIds }) => memberIds.length > 0);
  if (given.length === 0) return null;
  return (
    <ul aria-label={t('spaceChat.reactions')} className="my-1 flex flex-wrap gap-1">
      {given.map(({ emoji, memberIds }) => {
        const isSet = hasReacted(message, emoji, scope.userId);
        const { icon: Icon, label } = reactions.get(emoji) ?? {};
        return (
          <li key={emoji}>
            <button
              type="button"
              aria-pressed={isSet}
              aria-label={`${label ? t(label) : emoji} ${memberIds.length}`}
              title={label && t(label)}
              className={classNames(
                'flex h-6 items-center gap-1 rounded-full border px-2 text-small transition-colors',
                isSet ? 'border-accent bg-accent-soft' : 'border-line hover:border-line-strong',
              )}
              onClick={() => change.mutate({ kind: 'react', emoji, isSet: !isSet })}
            >
              {Icon ? <Icon size={13} aria-hidden /> : emoji}
              {memberIds.length}
            </button>
          </li>
        );
      })}
    </ul>
  );
}

function hasReacted(message: ConversationMessage, emoji: string, userId: string): boolean {
  return message.reactions.some(
    (given) => given.emoji === emoji && given.memberIds.includes(userId),
  );
}
