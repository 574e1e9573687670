import { Image } from 'lucide-react';
import { useState } from 'react';
import { t } from '../../locale/t.ts';
import { Button } from '../button.tsx';
import { Picture } from '../picture.tsx';

/** Loads a remote image only after a click, because a URL written by the model could leak data to its server. */
export function RemoteImage({ src, alt = '' }: { src?: string; alt?: string }) {
  // An address that changes later was not agreed to.
  const [wanted, setWanted] = useState<string>();
  if (!src || !/^https?:/i.test(src) || !URL.canParse(src)) return <span>{alt}</span>;
  if (wanted === src) return <Picture src={src} alt={alt} />;
  return (
    <Button size="small" icon={Image} title={src} onClick={() => setWanted(src)}>
      <span className="truncate">
        {t('markdown.showImage', { name: alt || new URL(src).host })}
      </span>
    </Button>
  );
}
