import { Info, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { classNames } from './class-names.ts';

const tones = {
  info: { icon: Info, colors: 'bg-accent-soft' },
  warning: { icon: TriangleAlert, colors: 'bg-warning-soft text-warning' },
};

interface NoticeProps {
  tone: keyof typeof tones;
  /** A button that resolves the notice. */
  action?: ReactNode;
  children: ReactNode;
}

/** A message that stays on a screen for as long as its cause lasts. Use a toast for an event. */
export function Notice({ tone, action, children }: NoticeProps) {
  const { icon: Icon, colors } = tones[tone];
  return (
    <div
      className={classNames(
        'mb-3 flex flex-wrap items-center gap-3 rounded-card px-3.5 py-2.5',
        colors,
      )}
    >
      <Icon size={16} aria-hidden />
      <p className="min-w-48 flex-1">{children}</p>
      {action}
    </div>
  );
}
