import { useEffect, useState } from 'react';

/** The beginning of this day; another one after midnight. */
export function useToday(): Date {
  const [today, setToday] = useState(() => startOfDay(0));
  useEffect(() => {
    // Computers sleep, so the next morning may come long after the timer was due.
    const timer = setTimeout(() => setToday(startOfDay(0)), +startOfDay(1) - Date.now() + 1000);
    return () => clearTimeout(timer);
  }, [today]);
  return today;
}

function startOfDay(daysAhead: number): Date {
  const now = new Date();
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + daysAhead);
}
