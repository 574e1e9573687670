import { useAtom } from 'jotai';
import { Reply, Sparkles, Users, X } from 'lucide-react';
import { QuietMenu } from '#renderer/platform/composer/quiet-menu.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useSummary } from './quoted.tsx';
import { useSpaceContext } from './space-context.ts';

/** Shows which message the next one answers. */
export function ReplyTarget() {
  const [replyTo, setReplyTo] = useAtom(useSpaceContext().replyToAtom);
  const summary = useSummary(replyTo);
  if (replyTo === null) return null;
  return (
    <div className="flex items-center gap-2 border-b border-line py-1.5 pr-2 pl-3.5 text-small text-muted">
      <Reply size={14} className="shrink-0" aria-hidden />
      <span className="min-w-0 flex-1 truncate">{summary ?? t('spaceChat.reply.gone')}</span>
      <IconButton
        icon={X}
        label={t('spaceChat.reply.cancel')}
        size="small"
        onClick={() => setReplyTo(null)}
      />
    </div>
  );
}

/** Selects whether the assistant answers the next message. */
export function AudienceMenu() {
  const { space, isForAssistantAtom } = useSpaceContext();
  const [isForAssistant, setIsForAssistant] = useAtom(isForAssistantAtom);
  if (space.kind !== 'team') return null;
  const choices = [
    { icon: Sparkles, key: 'assistant', isChecked: isForAssistant },
    { icon: Users, key: 'members', isChecked: !isForAssistant },
  ] as const;
  return (
    <QuietMenu
      label={t('spaceChat.audience')}
      icon={isForAssistant ? Sparkles : Users}
      value={t(isForAssistant ? 'spaceChat.audience.assistant' : 'spaceChat.audience.members')}
      isShort
      entries={choices.map(({ icon, key, isChecked }) => ({
        icon,
        label: t(`spaceChat.audience.${key}`),
        description: t(`spaceChat.audience.${key}.text`),
        isChecked,
        onSelect: () => setIsForAssistant(key === 'assistant'),
      }))}
    />
  );
}
