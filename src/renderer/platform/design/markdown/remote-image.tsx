import { Image } from 'lucide-react';
import { useState } from 'react';
import { t } from '../../locale/t.ts';
import { Button } from '../button.tsx';

/**
 * Asking for a picture tells its server whatever the address carries, and the address was written by the
 * model. So it is loaded only when the person wants to see it.
 */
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
