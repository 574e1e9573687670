import { useEffect, useState } from 'react';

const settledAfterMs = 250;

/** Returns the text once the user has paused typing, so that not every letter asks the market. */
export function useSettledText(text: string): string | undefined {
  const [settled, setSettled] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(text), settledAfterMs);
    return () => clearTimeout(timer);
  }, [text]);
  return settled.trim() || undefined;
}
