import { useEffect, useRef, useState } from 'react';
import { highlightInWorker, type HighlightRequest } from './highlight-in-worker.ts';

interface Highlighted {
  /** The number of characters of the code that `html` covers. */
  length: number;
  html: string;
}

const nothing: Highlighted = { length: 0, html: '' };
/** The page would need too long to draw the parts of longer code. */
const maxLength = 200_000;

/**
 * Highlights code that may still be streaming. It is throttled to a tenth of the time, and the part that it has
 * not reached is shown plain.
 */
export function useHighlighting(code: string, language: string): Highlighted {
  const [done, setDone] = useState<HighlightRequest & { html?: string }>({ code: '', language });
  const work = useRef({ code, language, timer: 0, pause: 0 });

  useEffect(() => {
    const current = work.current;
    // The language also arrives in pieces.
    Object.assign(current, { code, language });
    const isDone = done.code === code && done.language === language;
    if (isDone || !language || code.length > maxLength || current.timer) return;
    const colour = async (): Promise<void> => {
      const request = { code: current.code, language: current.language };
      const { html, durationMs } = await highlightInWorker(request);
      current.pause = durationMs * 10;
      current.timer = 0;
      // If the code has grown meanwhile, this begins again.
      setDone({ ...request, html });
    };
    current.timer = window.setTimeout(() => void colour(), current.pause);
  }, [code, language, done]);

  useEffect(() => {
    const current = work.current;
    return () => {
      clearTimeout(current.timer);
      current.timer = 0;
    };
  }, []);

  if (done.html === undefined || !code.startsWith(done.code)) return nothing;
  return { length: done.code.length, html: done.html };
}
