import type { ReactNode } from 'react';

/** Explains a screen in a sentence or two, beside its main button or search field. */
export function PageIntro({ text, children }: { text: string; children?: ReactNode }) {
  return (
    <div className="mb-4 flex flex-wrap items-center gap-x-6 gap-y-3">
      <p className="min-w-60 flex-1 text-muted">{text}</p>
      {children}
    </div>
  );
}
