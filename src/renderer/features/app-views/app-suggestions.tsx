import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { standardAppText } from '#renderer/platform/app-views/input-content.ts';
import { insertSuggestion, useDraft } from '#renderer/platform/composer/draft.ts';
import { draftOfMessage } from '#renderer/platform/composer/message-parts.ts';
import {
  useConversationContext,
  useConversationState,
} from '#renderer/platform/conversation/conversation/use-conversation.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { resolvedThemeAtom } from '#renderer/platform/theme/theme.ts';

/** Offers what an application suggests for a new conversation with its agent. */
export default function AppSuggestions({ appId }: { appId: string }) {
  const { nkapp } = useRpc();
  const { chat, draftName, composer } = useConversationContext();
  const [, setDraft] = useDraft(draftName);
  const locale = useAtomValue(languageAtom);
  const theme = useAtomValue(resolvedThemeAtom);
  const isNew = useConversationState(
    ({ phase, rows, turn }) => phase === 'open' && rows.length === 0 && !turn,
  );
  const directories = chat.worktreePath ? [chat.worktreePath] : [];
  const home = useQuery({
    ...nkapp.getHome.queryOptions({ appId, locale, theme, workspace: { directories } }),
    enabled: isNew,
    // Without suggestions, the conversation works as well.
    retry: false,
  });
  const suggestions = (isNew && home.data?.suggestions) || [];
  if (suggestions.length === 0) return null;
  const choose = (text: string): void => {
    const part = { type: 'text', text: standardAppText([{ type: 'text', text }]) } as const;
    setDraft((draft) => insertSuggestion(draft, draftOfMessage([part])));
    composer.current?.focus();
  };
  return (
    <div className="flex flex-wrap gap-1.5 pb-2">
      {suggestions.map(({ title, text }) => (
        <Button key={title} size="small" onClick={() => choose(text)}>
          {title}
        </Button>
      ))}
    </div>
  );
}
