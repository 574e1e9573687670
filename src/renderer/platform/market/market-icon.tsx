import type { LucideIcon } from 'lucide-react';
import { useState } from 'react';
import { classNames } from '../design/class-names.ts';
import { Picture } from '../design/picture.tsx';

interface MarketIconProps {
  url?: string;
  /** Shown if there is no picture or if it does not load. */
  fallback: LucideIcon;
  /** Its first letter takes the place of the fallback, where many items without a picture stand together. */
  name?: string;
  mark?: MarketMark;
}

/** Stands for an item without a picture. */
export interface MarketMark {
  /** Absent for the first letter of the name. */
  symbol?: LucideIcon;
  /** The classes of the background and the symbol. */
  tint?: string;
}

/** Shows the picture of a market item. The name beside it describes it. */
export function MarketIcon({ url, fallback: Fallback, name, mark = {} }: MarketIconProps) {
  const { symbol: Symbol, tint = 'bg-sunken text-muted' } = mark;
  const [failedUrl, setFailedUrl] = useState<string>();
  const isShown = url !== undefined && url !== failedUrl;
  return (
    <span
      className={classNames(
        'flex size-9 shrink-0 items-center justify-center overflow-hidden rounded-control',
        isShown ? 'bg-sunken' : tint,
      )}
    >
      {isShown ? (
        <Picture
          src={url}
          alt=""
          className="size-6 object-contain"
          onError={() => setFailedUrl(url)}
        />
      ) : Symbol ? (
        <Symbol size={20} aria-hidden />
      ) : name ? (
        <span className="text-title font-semibold" aria-hidden>
          {Array.from(name.trim())[0]?.toUpperCase()}
        </span>
      ) : (
        <Fallback size={18} aria-hidden />
      )}
    </span>
  );
}
