import { useEffect, useState } from 'react';
import { longestTimerMs } from '#shared/async/deadline.ts';

/** Returns the current time, and renders again when the window starts or ends. */
export function useTimeWindowClock({
  startAt,
  endAt,
}: { startAt?: string; endAt?: string } = {}): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const tick = (): void => {
      const current = Date.now();
      setNow(current);
      const waits = [startAt, endAt]
        .map((boundary) => Date.parse(boundary ?? '') - current)
        .filter((wait) => wait > 0);
      if (waits.length > 0)
        timer = setTimeout(tick, Math.min(Math.min(...waits) + 1, longestTimerMs));
    };
    tick();
    return () => clearTimeout(timer);
  }, [startAt, endAt]);
  return now;
}
