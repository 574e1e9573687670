import type { LucideIcon } from 'lucide-react';
import { useState } from 'react';

interface MarketIconProps {
  url?: string;
  /** Shown if there is no picture or if it does not load. */
  fallback: LucideIcon;
  /** Its first letter takes the place of the fallback, where many items without a picture stand together. */
  name?: string;
}

/** Shows the picture of a market item. The name beside it describes it. */
export function MarketIcon({ url, fallback: Fallback, name }: MarketIconProps) {
  const [failedUrl, setFailedUrl] = useState<string>();
  const isShown = url !== undefined && url !== failedUrl;
  return (
    <span className="flex size-9 shrink-0 items-center justify-center overflow-hidden rounded-control bg-sunken text-muted">
      {isShown ? (
        <img
          src={url}
          alt=""
          className="size-6 object-contain"
          referrerPolicy="no-referrer"
          onError={() => setFailedUrl(url)}
        />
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
