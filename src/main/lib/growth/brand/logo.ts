import type { LogoUpload } from '#shared/growth/brand-memory/profile.ts';
import { MAX_LOGO_BYTES } from '#shared/growth/brand-memory/records.ts';
import { BrandDataError } from './errors.ts';

const pngSignature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const jpegSignature = Buffer.from([0xff, 0xd8, 0xff]);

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
  if (!isValid || !extension || extension !== recognise(data)) {
    throw new BrandDataError('invalidImage');
  }
  return { data, extension };
}

function recognise(data: Buffer): string | undefined {
  if (data.length >= 24 && data.subarray(0, 8).equals(pngSignature)) return 'png';
  if (data.length >= 4 && data.subarray(0, 3).equals(jpegSignature)) return 'jpg';
  const isWebp =
    data.length >= 16 &&
    data.toString('latin1', 0, 4) === 'RIFF' &&
    data.toString('latin1', 8, 12) === 'WEBP';
  return isWebp ? 'webp' : undefined;
}
