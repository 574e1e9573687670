import { useEffect, useRef, useState } from 'react';
import { escapeHidden } from '#shared/hidden-characters.ts';
import { Tooltip } from './tooltip.tsx';

/** Shows one line of text. A tooltip holds the whole text while it does not fit. */
export function TruncatedText({ text: given }: { text: string }) {
  const text = escapeHidden(given);
  const line = useRef<HTMLSpanElement>(null);
  const [isCut, setIsCut] = useState(false);
  const measure = (): void => {
    // The observer can report once more after the text has gone.
    const { scrollWidth = 0, clientWidth = 0 } = line.current ?? {};
    setIsCut(scrollWidth > clientWidth);
  };
  useEffect(() => {
    // This also measures once at the start.
    const observer = new ResizeObserver(measure);
    observer.observe(line.current!);
    return () => observer.disconnect();
  }, []);
  return (
    <Tooltip text={text} side="top" isDisabled={!isCut}>
      <span ref={line} className="block truncate" onPointerEnter={measure}>
        {text}
      </span>
    </Tooltip>
  );
}
