import { useEffect, useState } from 'react';

const maxTimerDelayMs = 2 ** 31 - 1;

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
        timer = setTimeout(tick, Math.min(Math.min(...waits) + 1, maxTimerDelayMs));
    };
    tick();
    return () => clearTimeout(timer);
  }, [startAt, endAt]);
  return now;
}
