import { createContext, use } from 'react';

export const UncoverContext = createContext(() => {});

/** Returns a function that shows the conversation if its panel covers it. What is covered can't take the focus. */
export function useUncoverConversation(): () => void {
  return use(UncoverContext);
}
