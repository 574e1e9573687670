import { useEffect, useState } from 'react';

const checkIntervalMs = 60_000;

/** Returns the start of the current day and updates soon after midnight. */
export function useToday(): Date {
  const [today, setToday] = useState(startOfToday);
  useEffect(() => {
    // A timer that waits for midnight would be late by as long as the computer has slept.
    const timer = setInterval(() => {
      const now = startOfToday();
      setToday((known) => (+known === +now ? known : now));
    }, checkIntervalMs);
    return () => clearInterval(timer);
  }, []);
  return today;
}

function startOfToday(): Date {
  return new Date(new Date().setHours(0, 0, 0, 0));
}
