import { createHash } from 'node:crypto';
import { readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import {
  ContainedReadError,
  readContainedFile,
  readRegularFile,
} from '#main/lib/system/contained-files.ts';
import type { Lease } from '#main/lib/system/lease.ts';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { errorCode } from '#shared/errors.ts';
import { readBitmapFormat } from '#shared/files/image-type.ts';
import { MAX_EVIDENCE_BYTES } from '#shared/shops/records.ts';
import { MerchantError } from './errors.ts';

export interface EvidenceFile {
  name: string;
  bytes: Buffer;
  contentType: string;
}

const previewWidth = 640;
const evidenceTypes = ['avif', 'png', 'jpg', 'gif', 'webp'];

/** Reads a picture that the user has picked. */
export async function readEvidenceFile(file: string): Promise<EvidenceFile> {
  const bytes = await readPickedFile(file);
  if (bytes.length === 0) throw new MerchantError('evidence_file_size');
  return { name: path.basename(file), bytes, contentType: sniffEvidenceType(bytes) };
}

async function readPickedFile(file: string): Promise<Buffer> {
  try {
    // The user may have picked a link to the picture.
    return await readRegularFile(await realpath(file), MAX_EVIDENCE_BYTES);
  } catch (error) {
    const isTooLarge = error instanceof ContainedReadError && error.code === 'too_large';
    throw new MerchantError(isTooLarge ? 'evidence_file_size' : 'upload_failed', { cause: error });
  }
}

/** Returns the media type by the content, whatever the file is called. */
export function sniffEvidenceType(bytes: Uint8Array): string {
  const { extension = '', mediaType = '' } = readBitmapFormat(bytes) ?? {};
  if (evidenceTypes.includes(extension)) return mediaType;
  throw new MerchantError('evidence_file_type');
}

/** Keeps a small version of each picture that an identity has uploaded. */
export class EvidenceCache {
  readonly #directory: string;

  /** `owner` is the key of the identity in the accounts file. */
  constructor(directory: string, owner: string) {
    this.#directory = path.join(directory, digestOf(owner));
  }

  /** Returns the picture as a data address, or null if it is not here. */
  async read(evidenceId: string): Promise<string | null> {
    try {
      const name = nameOf(evidenceId);
      const bytes = await readContainedFile(this.#directory, name, MAX_EVIDENCE_BYTES);
      return toDataUrl(bytes);
    } catch (error) {
      if (error instanceof ContainedReadError) return null;
      throw error;
    }
  }

  /** Returns what `read` will return. A picture that cannot be decoded has no small version. */
  async add(evidenceId: string, bytes: Buffer, lease: Lease): Promise<string | null> {
    const drawn = await readPicture('drawPicture', bytes, { format: 'jpeg', width: previewWidth });
    if (!drawn) return null;
    const preview = Buffer.from(drawn.data, 'base64');
    await lease.writeFile(path.join(this.#directory, nameOf(evidenceId)), preview);
    return toDataUrl(preview);
  }

  /** Removes the pictures that belong to no shop. */
  async keepOnly(evidenceIds: readonly string[], lease: Lease): Promise<void> {
    const kept = new Set(evidenceIds.map(nameOf));
    const names = await readdir(this.#directory).catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    });
    for (const name of names) {
      if (!kept.has(name)) lease.removeFile(path.join(this.#directory, name));
    }
  }
}

function nameOf(evidenceId: string): string {
  return `${digestOf(evidenceId)}.jpg`;
}

function digestOf(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 32);
}

function toDataUrl(jpeg: Buffer): string {
  return `data:image/jpeg;base64,${jpeg.toString('base64')}`;
}
