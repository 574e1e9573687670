import { readBitmapFormat } from '#shared/files/image-type.ts';
import type { LogoUpload } from '#shared/brand-memory/profile.ts';
import { MAX_LOGO_BYTES } from '#shared/brand-memory/records.ts';
import { BrandDataError } from './errors.ts';

const extensions: Readonly<Record<string, string | undefined>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
};

/** Returns the picture's bytes. Throws "invalidImage" unless it is of the type that it claims to be. */
export function decodeLogo({ base64, mimeType }: LogoUpload): { data: Buffer; extension: string } {
  const data = Buffer.from(base64, 'base64');
  const isValid =
    data.length > 0 && data.length <= MAX_LOGO_BYTES && data.toString('base64') === base64;
  const extension = extensions[mimeType];
  if (!isValid || !extension || extension !== readBitmapFormat(data)?.extension) {
    throw new BrandDataError('invalidImage');
  }
  return { data, extension };
}
