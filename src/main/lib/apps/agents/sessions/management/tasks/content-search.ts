import { searchMessagesGlobal } from '#main/lib/data/messages/message-search.ts';

interface ContentSearch {
  readonly query: string;
  /** The most sessions to find. */
  readonly limit: number;
  readonly targets: readonly { readonly appSessionId: string; readonly chatId: string }[];
}

interface ContentHit {
  readonly appSessionId: string;
  readonly matches: readonly { readonly snippet: string }[];
}

/** Finds the sessions in which the query was said, archived ones too. The latest used come first. */
export function searchAppSessionContent({
  query,
  limit,
  targets,
}: ContentSearch): readonly ContentHit[] {
  if (targets.length === 0) return [];
  const chatIds = new Set(targets.map(({ chatId }) => chatId));
  const found = searchMessagesGlobal({ query, limit, chatIds });
  const sessionIds = new Map(targets.map(({ chatId, appSessionId }) => [chatId, appSessionId]));
  return [...new Set(found.map(({ chatId }) => chatId))].map((chatId) => ({
    appSessionId: sessionIds.get(chatId)!,
    matches: found.filter((match) => match.chatId === chatId),
  }));
}

/** Returns a search among sessions. `toChatId` finds the task in which the conversation of a session runs. */
export function createNativeSessionKeywordSearch<Context, Session extends { readonly id: string }>(
  toChatId: (context: Context, session: Session) => string | undefined,
  search: typeof searchAppSessionContent = searchAppSessionContent,
): (
  context: Context,
  query: string,
  sessions: readonly Session[],
) => ReadonlyMap<string, { readonly snippet: string }> {
  return (context, query, sessions) => {
    const targets = sessions.flatMap((session) => {
      const chatId = toChatId(context, session);
      return chatId === undefined ? [] : { appSessionId: session.id, chatId };
    });
    const hits = search({ query, limit: Math.max(targets.length, 1), targets });
    return new Map(
      hits.map(({ appSessionId, matches: [first] }) => [
        appSessionId,
        { snippet: first?.snippet ?? '' },
      ]),
    );
  };
}
