import { useMutation } from '@tanstack/react-query';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mentionsSurrogate, surrogatePattern } from '#shared/security/sensitive-checks.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';

/** Replaces each surrogate by words that the user understands. */
export function labelSecrets(text: string): string {
  return text.replaceAll(surrogatePattern, `[${t('securityCenter.secret.placeholder')}]`);
}

/** Returns a message's parts with a label for each protected secret or, on request, with the secret itself. */
export function useSecretDisplay({ id: messageId, parts }: ShownMessage) {
  const { subChat, source } = useConversationContext();
  const { security } = useRpc();
  // A mutation keeps the secrets out of the query cache.
  const display = useMutation({
    mutationFn: () => security.getMessageDisplay.query({ subChatId: subChat.id, messageId }),
    onSuccess: (restored) => restored ?? toast.error(t('securityCenter.secret.unavailable')),
    gcTime: 0,
  });
  return {
    hasSecrets:
      source.isLocal && parts.some((part) => part.type === 'text' && mentionsSurrogate(part.text)),
    isRevealed: Boolean(display.data),
    parts:
      display.data ??
      parts.map((part) =>
        part.type === 'text' ? { ...part, text: labelSecrets(part.text) } : part,
      ),
    toggle: () => (display.data ? display.reset() : display.mutate()),
  };
}
