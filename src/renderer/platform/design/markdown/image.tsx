import { ImageOff } from 'lucide-react';
import { use, useState } from 'react';
import type { ConversationFile } from '#shared/files/file-records.ts';
import type { WatchedFile } from '#shared/files/viewed-files.ts';
import { localFileAddress } from '../../desktop/local-file.ts';
import { useRpc } from '../../identity/page-context.ts';
import { t } from '../../locale/t.ts';
import { useSubscription } from '../../rpc/use-subscription.ts';
import { Picture } from '../picture.tsx';
import { FileLinksContext, filePathOf } from './file-links.tsx';
import { RemoteImage } from './remote-image.tsx';

/** The last known version by address, so that a picture that scrolls back into view is there at once. */
const knownVersions = new Map<string, string>();

/** Shows a picture from the task's folders at once, and one from the web after a click. */
export function MarkdownImage({ src = '', alt = '' }: { src?: string; alt?: string }) {
  const files = use(FileLinksContext);
  const path = filePathOf(src);
  const file = path && files?.pictureOf?.(path);
  if (!file) return <RemoteImage src={src} alt={alt} />;
  const address = localFileAddress(file.path, file.subChatId);
  return <LocalImage key={address} address={address} file={file} alt={alt} name={alt || path} />;
}

interface LocalImageProps {
  address: string;
  file: ConversationFile;
  alt: string;
  name: string;
}

/** Follows the file, which the agent may write later or draw again. */
function LocalImage({ address, file, alt, name }: LocalImageProps) {
  const [version, setVersion] = useState(() => knownVersions.get(address));
  const [failedVersion, setFailedVersion] = useState<string>();
  useSubscription(useRpc().files.watch, file, {
    onData(watched: WatchedFile) {
      const next = watched.state === 'ready' ? watched.version : '';
      knownVersions.set(address, next);
      setVersion(next);
    },
    // Some files that cannot be watched can be loaded all the same.
    onError: () => setVersion((known) => known ?? ''),
  });
  if (version === undefined) return null;
  if (version !== failedVersion) {
    // The browser loads an address once for the whole window, whatever its headers say.
    const source = `${address}&version=${version}`;
    return <Picture src={source} alt={alt} onError={() => setFailedVersion(version)} />;
  }
  return (
    <span className="inline-flex items-center gap-1.5 text-muted">
      <ImageOff size={16} aria-hidden />
      {t('viewer.pictureMissing', { name })}
    </span>
  );
}
