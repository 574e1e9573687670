import { useQuery } from '@tanstack/react-query';
import { ImageOff } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import { bitmapAddress } from '#shared/files/image-type.ts';

interface PictureProps extends ComponentProps<'img'> {
  src: string;
  alt: string;
}

/**
 * Shows a picture whose address may come from a stranger. A page that draws a crafted SVG file freezes, so the main process
 * turns it into a bitmap first, and loads all pictures of the web. A symbol stands in for one that cannot be shown, unless
 * `onError` does something else.
 */
export function Picture({ src, ...props }: PictureProps) {
  const [broken, setBroken] = useState<string>();
  if (src === broken) {
    return <ImageOff size={16} className="text-faint" aria-label={props.alt || undefined} />;
  }
  const shown = { onError: () => setBroken(src), ...props };
  const url = bitmapAddress.test(src) ? null : URL.parse(src);
  if (url?.protocol === 'data:') return <Drawing {...shown} src={src} />;
  const isFromWeb = /^https?:$/.test(url?.protocol ?? '') && !url!.hostname.endsWith('localhost');
  return <img {...shown} src={isFromWeb ? toPictureAddress(src) : src} />;
}

function Drawing({ src, ...props }: PictureProps) {
  const { data } = useQuery({
    queryKey: ['', 'drawing', src],
    // An empty address has the element report the failure.
    queryFn: () => makeHarmless(src).catch(() => 'data:,'),
    staleTime: Infinity,
  });
  return <img {...props} src={data} />;
}

async function makeHarmless(drawing: string): Promise<string> {
  const response = await fetch(toPictureAddress(), { method: 'POST', body: drawing });
  if (!response.ok) throw new Error('The drawing cannot be shown');
  return response.text();
}

function toPictureAddress(url = ''): string {
  const address = `picture://web/?url=${encodeURIComponent(url.toWellFormed())}`;
  return window.shell?.toPageAddress(address) ?? address;
}
