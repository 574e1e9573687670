import type { ReactNode } from 'react';
import { classNames } from './class-names.ts';
import { Spinner } from './spinner.tsx';

const dots = { off: 'bg-faint', ok: 'bg-success', warning: 'bg-warning', error: 'bg-danger' };

export type StatusTone = keyof typeof dots | 'busy';

/** Shows a state in words, after a coloured dot or a spinner. */
export function Status({ tone, children }: { tone: StatusTone; children: ReactNode }) {
  return (
    <span className="flex items-center gap-1.5 text-small text-muted">
      {tone === 'busy' ? (
        <Spinner size={12} />
      ) : (
        <span
          className={classNames('mx-0.5 size-2 shrink-0 rounded-full', dots[tone])}
          aria-hidden
        />
      )}
      {children}
    </span>
  );
}
