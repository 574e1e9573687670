import { createContext, use } from 'react';

export const UncoverContext = createContext(() => {});

/** Whether the panel covers the conversation, so that the user does not see it. */
export const CoveredContext = createContext(false);

/** Returns a function that shows the conversation if its panel covers it. What is covered can't take the focus. */
export function useUncoverConversation(): () => void {
  return use(UncoverContext);
}
