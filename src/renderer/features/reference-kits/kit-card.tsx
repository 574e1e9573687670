import { useQuery } from '@tanstack/react-query';
import { Images } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { cardFrame } from '#renderer/platform/design/card.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

/** The signs that only matter in a formatted text, and pictures. */
const markup =
  /!\[[^[\]]*\]\((?:(?!!\[)[^)])*\)|^[ \t|:]*-{3}[ \t|:-]*\n?|^[ \t]*(?:#+|[-*>])[ \t]+|[*`|]|\n(?=\n)/gm;

interface KitCardProps {
  title: string;
  text: string;
  /** A short remark below the title. */
  note?: string;
  cover?: string;
  /** The beginning of its notes, in Markdown. It takes the place of a missing picture. */
  preview?: string;
  onOpen: () => void;
  /** The card's button or menu. */
  children?: ReactNode;
}

/** A kit in a `CardGrid`, with its first picture. A click anywhere outside its button opens it. */
export function KitCard({ title, text, note, cover, preview, onOpen, children }: KitCardProps) {
  return (
    <li
      className={classNames(
        cardFrame,
        'relative flex flex-col overflow-hidden transition-colors hover:border-line-strong',
      )}
    >
      {preview && !cover ? (
        <div className="h-32 bg-sunken px-3.5 py-3">
          <p className="line-clamp-5 text-small wrap-anywhere whitespace-pre-line text-muted">
            {preview.replaceAll(markup, '').trim()}
          </p>
        </div>
      ) : (
        <KitPicture address={cover} className="h-32" />
      )}
      <div className="flex items-start gap-2 px-3.5 py-3">
        <div className="min-w-0 flex-1">
          <button
            type="button"
            className="block max-w-full truncate text-left font-medium after:absolute after:inset-0 after:rounded-card"
            onClick={onOpen}
          >
            {title}
          </button>
          {note && <p className="truncate text-small text-muted">{note}</p>}
          {text && <p className="mt-1 line-clamp-2 text-small text-muted">{text}</p>}
        </div>
        {children && <div className="relative z-10 shrink-0">{children}</div>}
      </div>
    </li>
  );
}

interface KitPictureProps {
  address: string | null | undefined;
  className: string;
  /** Describes the picture where no text beside it does. */
  label?: string;
}

/** Shows a picture of a kit, or a symbol if there is none or it does not load. */
export function KitPicture({ address, className, label = '' }: KitPictureProps) {
  const { referenceKits } = useRpc();
  const [failed, setFailed] = useState<string>();
  const isRemote = /^https?:/.test(address ?? '');
  const { data: downloaded } = useQuery({
    ...referenceKits.marketPicture.queryOptions({ url: address ?? '' }),
    enabled: isRemote,
    staleTime: Infinity,
  });
  const local = address && (window.shell?.toPageAddress(address) ?? address);
  const source = isRemote ? downloaded?.ok && downloaded.data : local;
  if (!source || source === failed) {
    return (
      <div className={classNames('flex items-center justify-center bg-sunken', className)}>
        <Images size={24} className="text-faint" aria-hidden />
      </div>
    );
  }
  return (
    <Picture
      src={source}
      alt={label}
      className={classNames('w-full bg-sunken object-cover', className)}
      onError={() => setFailed(source)}
    />
  );
}
