import type { ReactNode } from 'react';
import { classNames } from './class-names.ts';

interface PageIntroProps {
  text: string;
  /** Keeps room for the text until it is known whether the page needs it. */
  isPending?: boolean;
  children?: ReactNode;
}

/** Explains a screen in a sentence or two, beside its main button or search field. */
export function PageIntro({ text, isPending, children }: PageIntroProps) {
  return (
    <div className="mb-4 flex flex-wrap items-center gap-x-6 gap-y-3">
      <p className={classNames('min-w-60 flex-1 text-muted', isPending && 'invisible')}>{text}</p>
      {children}
    </div>
  );
}
