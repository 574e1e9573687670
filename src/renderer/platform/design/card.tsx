import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './class-names.ts';

/** The border and background that cards, lists and groups of settings share. */
export const cardFrame = 'rounded-card border border-line bg-raised';

export function Card({ className, ...props }: ComponentProps<'div'>) {
  return <div {...props} className={classNames(cardFrame, className)} />;
}

/** Lays out `ActionCard`s in as many columns as fit. */
export function CardGrid({ label, children }: { label: string; children: ReactNode }) {
  return (
    <ul
      aria-label={label}
      className="grid grid-cols-[repeat(auto-fill,minmax(min(16rem,100%),1fr))] gap-2"
    >
      {children}
    </ul>
  );
}

interface ActionCardProps {
  icon: LucideIcon;
  title: string;
  text?: string;
  onClick: () => void;
}

/** A card in a `CardGrid` that opens or starts something. */
export function ActionCard({ icon: Icon, title, text, onClick }: ActionCardProps) {
  return (
    <li>
      <button
        type="button"
        className={classNames(
          cardFrame,
          'flex size-full gap-3 px-3.5 py-3 text-left transition-colors hover:border-line-strong',
        )}
        onClick={onClick}
      >
        <Icon size={16} className="mt-0.5 text-muted" aria-hidden />
        <span className="min-w-0">
          <span className="block truncate">{title}</span>
          {text && <span className="line-clamp-2 text-small text-muted">{text}</span>}
        </span>
      </button>
    </li>
  );
}
