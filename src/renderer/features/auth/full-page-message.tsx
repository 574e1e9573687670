import type { ReactNode } from 'react';
import { BrandMark } from '#renderer/platform/design/brand-mark.tsx';

interface FullPageMessageProps {
  title: string;
  text: string;
  isFailure?: boolean;
  /** The buttons. */
  children: ReactNode;
  /** What helps when these do not, below the card. */
  help?: ReactNode;
}

/** Fills the window with a message and its actions. */
export function FullPageMessage(props: FullPageMessageProps) {
  const { title, text, isFailure, children, help } = props;
  return (
    <main className="h-full animate-appear overflow-y-auto bg-sidebar p-6">
      {/* Anchored at the top, so that the card does not jump when its content changes. */}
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
      {help && <div className="mt-3 flex flex-wrap justify-center gap-1">{help}</div>}
    </main>
  );
}
