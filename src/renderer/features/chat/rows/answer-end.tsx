import { RotateCw } from 'lucide-react';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { formatTime } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { HistoryMessage } from '../chat-procedures.ts';
import { useSendAgain } from '../use-send.ts';

export function AnswerEnd({ message }: { message: HistoryMessage }) {
  const sendAgain = useSendAgain();
  const { parts, metadata, createdAt } = message;
  const isStopped = metadata.taskStatus === 'cancelled' || metadata.taskStatus === 'interrupted';
  return (
    <div className="group flex h-9 items-center gap-0.5 text-small text-muted">
      {isStopped && (
        <span className="mr-1.5">
          {t(metadata.taskStatus === 'cancelled' ? 'chat.stopped' : 'chat.interrupted')}
        </span>
      )}
      <div className="flex items-center gap-0.5 opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100 in-last:opacity-100">
        {answerText(parts) && <CopyButton text={() => answerText(parts)} />}
        <IconButton
          icon={RotateCw}
          label={t('common.retry')}
          size="small"
          onClick={() => sendAgain(message)}
        />
        <time className="px-1.5">{formatTime(createdAt)}</time>
      </div>
    </div>
  );
}

function answerText(parts: readonly MessagePart[]): string {
  return parts.flatMap((part) => (part.type === 'text' ? [part.text.trim()] : [])).join('\n\n');
}
