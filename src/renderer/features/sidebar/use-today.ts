import { useEffect, useState } from 'react';

/** Returns the start of the current day and updates after midnight. */
export function useToday(): Date {
  const [today, setToday] = useState(() => startOfDay(0));
  useEffect(() => {
    // The timer may fire late after a sleep, so the date is computed when it fires.
    const timer = setTimeout(() => setToday(startOfDay(0)), +startOfDay(1) - Date.now() + 1000);
    return () => clearTimeout(timer);
  }, [today]);
  return today;
}

function startOfDay(daysAhead: number): Date {
  const now = new Date();
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + daysAhead);
}
