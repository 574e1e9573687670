import { t } from '#renderer/platform/locale/t.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { readRefusal } from '../steps/refusal.ts';
import { labelSecrets } from './use-secret-display.ts';

/** Shows what the user wrote when refusing a tool call, like a message of theirs. */
export function Refusal({ part }: { part: MessagePart }) {
  return (
    <article aria-label={t('chat.you')} className="flex flex-col items-end py-3">
      <p className="selectable max-w-[85%] rounded-card bg-hover px-4 py-2.5 text-reading wrap-anywhere whitespace-pre-wrap">
        {labelSecrets(readRefusal(part) ?? '')}
      </p>
    </article>
  );
}
