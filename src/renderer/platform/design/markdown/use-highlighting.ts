import { useEffect, useRef, useState } from 'react';

interface Highlighted {
  /** The number of characters of the code that `html` covers. */
  length: number;
  html: string;
}

const nothing: Highlighted = { length: 0, html: '' };
/** Longer code is not highlighted, because that would block the page. */
const maxLength = 200_000;

/**
 * Highlights code that may still be streaming. It is throttled to a tenth of the time, and the part that it has
 * not reached is shown plain.
 */
export function useHighlighting(code: string, language: string): Highlighted {
  const [highlighted, setHighlighted] = useState({ code: '', html: '' });
  const work = useRef({ code, language, timer: 0, pause: 0 });

  useEffect(() => {
    const current = work.current;
    // The language also arrives in pieces.
    Object.assign(current, { code, language });
    if (!language || code.length > maxLength || current.timer) return;
    const colour = async (): Promise<void> => {
      const { highlight } = await import('./highlight.ts');
      const started = performance.now();
      const html = highlight(current.code, current.language);
      current.pause = (performance.now() - started) * 10;
      current.timer = 0;
      if (html !== undefined) setHighlighted({ code: current.code, html });
    };
    current.timer = window.setTimeout(() => void colour(), current.pause);
  }, [code, language]);

  useEffect(() => {
    const current = work.current;
    return () => {
      clearTimeout(current.timer);
      current.timer = 0;
    };
  }, []);

  if (!code.startsWith(highlighted.code)) return nothing;
  return { length: highlighted.code.length, html: highlighted.html };
}
