import { Reply } from 'lucide-react';
import { joinNames, withLabel } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { cutText } from '#shared/cut-text.ts';
import { useSpaceContext, useSpaceMessage } from './space-context.ts';

const shownLength = 160;

/** Shows the beginning of the message that another one answers. */
export function Quoted({ messageId }: { messageId: string }) {
  const summary = useSummary(messageId);
  return (
    <p className="mb-1.5 flex max-w-[85%] items-center gap-1.5 text-small text-muted">
      <Reply size={13} className="shrink-0" aria-hidden />
      <span className="truncate">{summary ?? t('spaceChat.reply.gone')}</span>
    </p>
  );
}

/** Returns the sender and the beginning of a message, unless it has been removed or is not loaded. */
export function useSummary(messageId: string | null): string | undefined {
  const { scope } = useSpaceContext();
  const message = useSpaceMessage(messageId);
  if (!message) return undefined;
  const { sender, text, files, answer } = message;
  const written = answer?.parts.find((part) => part.type === 'text');
  const words = (written?.text ?? text) || joinNames(files.map(({ name }) => name));
  const name = sender.id === scope.userId ? t('chat.you') : sender.name;
  return withLabel(name, cutText(words.replaceAll(/\s+/g, ' '), shownLength));
}
