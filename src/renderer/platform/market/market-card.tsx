import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cardFrame } from '../design/card.tsx';
import { classNames } from '../design/class-names.ts';
import { MarketIcon, type MarketMark } from './market-icon.tsx';

interface MarketCardProps {
  title: string;
  /** A description, cut off after two lines. */
  text?: string;
  iconUrl?: string;
  icon: LucideIcon;
  /** Shows the title's first letter instead of the icon if there is no picture. */
  showsInitial?: boolean;
  mark?: MarketMark;
  /** A short remark below the text, such as the provider. */
  badge?: ReactNode;
  /** Opens the details. The card is not clickable without it. */
  onOpen?: () => void;
  /** The card's button or switch. */
  children?: ReactNode;
}

/** An item of a market in a `CardGrid`. A click anywhere outside its button opens it. */
export function MarketCard(props: MarketCardProps) {
  const { title, text, iconUrl, icon, showsInitial, mark, badge, onOpen, children } = props;
  return (
    <li
      className={classNames(
        cardFrame,
        'relative flex flex-col gap-2 px-3.5 py-3 transition-colors',
        onOpen && 'hover:border-line-strong',
      )}
    >
      <div className="flex items-center gap-3">
        <MarketIcon
          url={iconUrl}
          fallback={icon}
          name={showsInitial ? title : undefined}
          mark={mark}
        />
        <span className="min-w-0 flex-1">
          {onOpen ? (
            <button
              type="button"
              className="block max-w-full truncate text-left font-medium after:absolute after:inset-0 after:rounded-card"
              onClick={onOpen}
            >
              {title}
            </button>
          ) : (
            <span className="block truncate font-medium">{title}</span>
          )}
          {badge && <span className="block truncate text-small text-muted">{badge}</span>}
        </span>
        {children && <span className="relative z-10 shrink-0">{children}</span>}
      </div>
      {text && <p className="line-clamp-2 text-small text-muted">{text}</p>}
    </li>
  );
}
