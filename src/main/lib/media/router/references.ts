import { stat } from 'node:fs/promises';
import path from 'node:path';
import { type MaterialKind, materialKinds } from '#platform/media-router/endpoint.ts';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { assertUnmoved, readJudgedFile } from '#platform/system/judged-path.ts';
import { isRecord } from '#shared/json.ts';
import type { MediaGenerationContext } from '../context.ts';
import { MediaGenerationInputError, MediaGenerationSecurityError } from '../errors.ts';

export interface FileAccess extends Pick<
  MediaGenerationContext,
  'cwd' | 'assertActive' | 'admitAddress'
> {
  /** Returns the real path of a file that the conversation may read, and throws for any other. */
  authorize: (file: string) => Promise<string>;
}

const maxMaterialBytes = 30 * 1024 * 1024;
/** All references of one request together must fit into what the service accepts as Base64. */
const inlineBudgetBytes = 45 * 1024 * 1024;
const maxImagePixels = 100_000_000;
const imageTypes = { png: 'image/png', jpg: 'image/jpeg', webp: 'image/webp', gif: 'image/gif' };
const mimeTypes: Record<MaterialKind, Readonly<Record<string, string>>> = {
  image: imageTypes,
  video: { mp4: 'video/mp4', webm: 'video/webm' },
  audio: {
    mp3: 'audio/mpeg',
    wav: 'audio/wav',
    flac: 'audio/flac',
    ogg: 'audio/ogg',
    m4a: 'audio/mp4',
  },
};

/** Returns the request with each referenced file as a checked data URI. HTTPS addresses stay as they are. */
export async function inlineReferences<Body>(body: Body, access: FileAccess): Promise<Body> {
  let budget = inlineBudgetBytes;
  const inline = async (reference: string, kind: MaterialKind): Promise<string> => {
    if (/^https?:\/\//i.test(reference)) {
      const url = requireSafeUrl(reference);
      await access.admitAddress(url);
      return url;
    }
    if (kind === 'video' && reference.startsWith('data:')) {
      throw new MediaGenerationInputError('Reference video requires an HTTPS URL');
    }
    const { bytes, mimeType } = await readRouterMaterial(
      reference,
      kind,
      Math.min(budget, maxMaterialBytes),
      access,
    );
    budget -= bytes.length;
    return `data:${mimeType};base64,${bytes.toString('base64')}`;
  };
  const walk = async (value: unknown, key = ''): Promise<unknown> => {
    if (typeof value === 'string') {
      const kind = value.startsWith('data:image/')
        ? (materialKinds.get(key) ?? 'image')
        : materialKinds.get(key);
      return kind ? inline(value, kind) : value;
    }
    if (!Array.isArray(value) && !isRecord(value)) return value;
    const entries: [string, unknown][] = [];
    // One at a time, so that the budget bounds the memory too.
    for (const [name, item] of Object.entries(value))
      entries.push([name, await walk(item, isRecord(value) ? name : key)]);
    return isRecord(value) ? Object.fromEntries(entries) : entries.map(([, item]) => item);
  };
  return (await walk(body)) as Body;
}

/** Reads a file that the agent has named. Throws unless the conversation may read it and it fits the limit. */
export async function readAuthorizedFile(
  reference: string,
  maxBytes: number,
  access: FileAccess,
): Promise<Buffer> {
  access.assertActive();
  const file = await access.authorize(path.resolve(access.cwd, reference)).catch(() => {
    throw new MediaGenerationSecurityError(`${reference} is not a file in this task's folders`);
  });
  const stats = await stat(file);
  if (!stats.isFile() || stats.size > maxBytes) {
    throw new MediaGenerationInputError(`${reference} must be a file of at most ${maxBytes} bytes`);
  }
  const bytes = await readJudgedFile(await assertUnmoved(file));
  access.assertActive();
  return bytes;
}

/** Returns a reference's content. Its type comes from that content, never from its name. */
async function readRouterMaterial(
  reference: string,
  kind: MaterialKind,
  maxBytes: number,
  access: FileAccess,
) {
  // A short text could be either a path or Base64, and no image is that short.
  const isBareImage =
    kind === 'image' && reference.length > 1024 && /^[a-z\d+/]+={0,2}$/i.test(reference);
  const isInline = isBareImage || reference.startsWith('data:');
  const bytes = isInline
    ? Buffer.from(reference.slice(reference.indexOf(',') + 1), 'base64')
    : await readAuthorizedFile(reference, maxBytes, access);
  if (bytes.length > maxBytes) throw new MediaGenerationInputError('Reference media is too large');
  const type = await readPicture('mediaType', bytes, {});
  const mimeType = mimeTypes[kind][type?.extension ?? ''];
  if (!mimeType) throw new MediaGenerationInputError('Unsupported reference media format');
  const isSound =
    kind !== 'image' || (await readPicture('checkPicture', bytes, { maxPixels: maxImagePixels }));
  if (!isSound)
    throw new MediaGenerationInputError('Reference image is damaged or has too many pixels');
  return { bytes, mimeType };
}

function requireSafeUrl(address: string): string {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (url?.protocol === 'https:' && !url.username && !url.password) return address;
  throw new MediaGenerationSecurityError('Reference media requires HTTPS URLs without credentials');
}
