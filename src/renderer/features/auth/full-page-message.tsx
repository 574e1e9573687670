import type { ReactNode } from 'react';
import { BrandMark } from '#renderer/platform/design/brand-mark.tsx';

interface FullPageMessageProps {
  title: string;
  text: string;
  isFailure?: boolean;
  /** What one can do. */
  children: ReactNode;
}

/** All that the window shows, while there is nothing else to do in it. */
export function FullPageMessage({ title, text, isFailure, children }: FullPageMessageProps) {
  return (
    <main className="h-full animate-appear overflow-y-auto bg-sidebar p-6">
      {/* From the top, so that nothing moves when the text or the buttons change. */}
      <div className="mx-auto mt-[20vh] flex w-full max-w-sm flex-col gap-6 rounded-card border border-line bg-canvas p-8 text-center">
        <div className="flex flex-col items-center">
          <BrandMark size={40} />
          <h1 className="mt-4 text-heading font-semibold">{title}</h1>
          <p
            role={isFailure ? 'alert' : undefined}
            className={isFailure ? 'mt-2 text-balance text-danger' : 'mt-2 text-balance text-muted'}
          >
            {text}
          </p>
        </div>
        <div className="flex flex-col gap-2">{children}</div>
      </div>
    </main>
  );
}
