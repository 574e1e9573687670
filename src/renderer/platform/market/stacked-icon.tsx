import { useAtomValue } from 'jotai';
import type { LucideIcon } from 'lucide-react';
import { resolvedThemeAtom } from '../theme/theme.ts';
import { cardTones } from './card-tones.ts';
import { MarketIcon } from './market-icon.tsx';

interface StackedIconProps {
  url?: string;
  fallback: LucideIcon;
}

/** Shows the picture of a package on a stack of paper, because it brings several things. */
export function StackedIcon({ url, fallback: Fallback }: StackedIconProps) {
  const { paper1, paper2, paper3 } = cardTones(useAtomValue(resolvedThemeAtom));
  const sheet = 'absolute inset-1 rounded-control border border-line';
  return (
    <span className="relative flex size-12 shrink-0 items-center justify-center" aria-hidden>
      <span className={`${sheet} -rotate-14`} style={{ background: paper1 }} />
      <span className={`${sheet} rotate-10`} style={{ background: paper2 }} />
      <span className={`${sheet} flex items-center justify-center`} style={{ background: paper3 }}>
        {url ? (
          <MarketIcon url={url} fallback={Fallback} />
        ) : (
          <Fallback size={22} stroke={`url(#${gradientId})`} />
        )}
      </span>
    </span>
  );
}

const gradientId = 'market-icon-gradient';

/** Defines the gradient that the icons of a market are drawn with. A screen renders it once. */
export function MarketIconGradient() {
  return (
    <svg width={0} height={0} className="absolute" aria-hidden>
      <linearGradient id={gradientId} x1="0" y1="0" x2="24" y2="24" gradientUnits="userSpaceOnUse">
        <stop offset="0" stopColor="var(--faint)" />
        <stop offset="1" stopColor="var(--ink)" />
      </linearGradient>
    </svg>
  );
}
