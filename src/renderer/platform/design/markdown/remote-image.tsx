import { Image } from 'lucide-react';
import { useState } from 'react';
import { t } from '../../locale/t.ts';
import { Button } from '../button.tsx';

/** Loads a remote image only after a click, because a URL written by the model could leak data to its server. */
export function RemoteImage({ src, alt = '' }: { src?: string; alt?: string }) {
  const [isWanted, setIsWanted] = useState(false);
  if (!src || !/^https?:/i.test(src) || !URL.canParse(src)) return <span>{alt}</span>;
  if (isWanted) return <img src={src} alt={alt} referrerPolicy="no-referrer" />;
  return (
    <Button size="small" icon={Image} title={src} onClick={() => setIsWanted(true)}>
      <span className="truncate">
        {t('markdown.showImage', { name: alt || new URL(src).host })}
      </span>
    </Button>
  );
}
