import { type ReactNode, useEffect, useRef } from 'react';
import { quickPickHost } from './quick-pick-host-service.ts';

/** Draws the border of the window, fits the window to its content and closes it with Escape. */
export function QuickPickFrame({ children }: { children: ReactNode }) {
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = frame.current!;
    const observer = new ResizeObserver(() => {
      void quickPickHost.setContentHeight(Math.ceil(element.getBoundingClientRect().height));
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  useEffect(() => {
    const close = ({ key, isComposing, defaultPrevented }: KeyboardEvent): void => {
      // While the user composes a Chinese word, Escape only closes the list of its candidates.
      if (key === 'Escape' && !isComposing && !defaultPrevented) void quickPickHost.hide();
    };
    window.addEventListener('keydown', close);
    return () => window.removeEventListener('keydown', close);
  }, []);
  return (
    <main ref={frame} className="border border-line-strong bg-raised">
      {children}
    </main>
  );
}
