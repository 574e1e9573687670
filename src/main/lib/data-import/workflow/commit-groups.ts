interface ChatLink {
  sourceKey: string;
  /** The chat that this one refers to. It may be missing. */
  sourceChatSourceKey?: string;
}

/**
 * Orders chats so that each follows the one that it refers to. Those that refer to each other form one group. As each has at
 * most one reference, following it from chat to chat ends at a known chat or in a circle.
 */
export function orderChatCommitGroups<Chat extends ChatLink>(chats: readonly Chat[]): Chat[][] {
  const byKey = new Map(chats.map((chat) => [chat.sourceKey, chat]));
  const placed = new Set<Chat>();
  const groups: Chat[][] = [];
  for (const start of chats) {
    const path = new Set<Chat>();
    let chat: Chat | undefined = start;
    while (chat && !placed.has(chat) && !path.has(chat)) {
      path.add(chat);
      chat = byKey.get(chat.sourceChatSourceKey ?? '');
    }
    const followed = [...path];
    const circle = chat && path.has(chat) ? followed.splice(followed.indexOf(chat)) : [];
    if (circle.length > 0) groups.push(circle);
    for (const each of followed.toReversed()) groups.push([each]);
    for (const each of path) placed.add(each);
  }
  return groups;
}
