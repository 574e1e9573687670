import { ImageOff } from 'lucide-react';
import { use, useState } from 'react';
import { t } from '../../locale/t.ts';
import { FileLinksContext, filePathOf } from './file-links.tsx';
import { RemoteImage } from './remote-image.tsx';

/** Shows a picture from the task's folders at once, and one from the web after a click. */
export function MarkdownImage({ src = '', alt = '' }: { src?: string; alt?: string }) {
  const files = use(FileLinksContext);
  const [failedSource, setFailedSource] = useState<string>();
  const path = filePathOf(src);
  const address = path && files?.addressOf?.(path);
  if (!address) return <RemoteImage src={src} alt={alt} />;
  if (failedSource !== src)
    return <img src={address} alt={alt} onError={() => setFailedSource(src)} />;
  return (
    <span className="inline-flex items-center gap-1.5 text-muted">
      <ImageOff size={16} aria-hidden />
      {t('viewer.pictureMissing', { name: alt || path })}
    </span>
  );
}
