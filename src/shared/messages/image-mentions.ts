import { isRecord, parseJson } from '#shared/json.ts';
import { isLocalPath } from './local-paths.ts';
import type { Media } from './media-parts.ts';

/** A local image and its position among the message's images. */
export interface LocalImageReference {
  source: NonNullable<Media['source']>;
  ordinal: number;
}

const LOCAL_IMAGE_SOURCE_PREFIX = 'local-source:';
const ENCODED_IMAGE_PATH_PREFIX = 'path:';

/** Returns the token for an attached image. Pass `local` when the image is the user's own file rather than a copy. */
export function buildImageAttachmentMention(path: string, local?: LocalImageReference): string {
  if (local && (local.source.path !== path || !asReference(path, local.ordinal))) {
    throw new TypeError('Invalid local image source');
  }
  const body = local
    ? LOCAL_IMAGE_SOURCE_PREFIX + encodeBase64Url(JSON.stringify({ path, ordinal: local.ordinal }))
    : ENCODED_IMAGE_PATH_PREFIX + encodeBase64Url(path);
  return `@[image:${body}]`;
}

export function decodeLocalImageAttachmentMention(body: string): LocalImageReference | undefined {
  if (!body.startsWith(LOCAL_IMAGE_SOURCE_PREFIX)) return undefined;
  const json = decodeBase64Url(body.slice(LOCAL_IMAGE_SOURCE_PREFIX.length));
  const value = json === undefined ? undefined : parseJson(json);
  if (!isRecord(value) || Object.keys(value).join() !== 'path,ordinal') return undefined;
  return asReference(value.path, value.ordinal);
}

/** Returns the path in the body of an "image" token. The oldest tokens hold it unencoded. */
export function decodeImageAttachmentMentionPath(body: string): string | undefined {
  if (body.startsWith(LOCAL_IMAGE_SOURCE_PREFIX)) {
    return decodeLocalImageAttachmentMention(body)?.source.path;
  }
  return body.startsWith(ENCODED_IMAGE_PATH_PREFIX)
    ? decodeBase64Url(body.slice(ENCODED_IMAGE_PATH_PREFIX.length))
    : body;
}

/** Returns the tag that the model reads in place of an "image" token, and that transcripts keep. */
export function renderImageAttachmentMention(body: string): string {
  const local = decodeLocalImageAttachmentMention(body);
  const path = decodeImageAttachmentMentionPath(body) ?? '';
  const source = local ? ` source="local-path" source-version="1" ordinal="${local.ordinal}"` : '';
  return `<user-pasted-image file="${escapeXml(path)}"${source}/>`;
}

export interface LocalImageTag extends LocalImageReference {
  rawTag: string;
}

const imageTag = /<user-pasted-image([^<>]*)\/>/g;
const attribute = /(?<![a-z-])([a-z][a-z-]*)="([^"<>]*)"/gi;
const localAttributes = ['source', 'source-version', 'ordinal'];

/**
 * Reads the tags of local images from a transcript. One malformed tag fails them all, because misplaced images
 * are worse than missing paths.
 */
export function readLocalImageAttachmentTags(text: string): LocalImageTag[] | undefined {
  const tags: LocalImageTag[] = [];
  for (const [rawTag, attributes = ''] of text.matchAll(imageTag)) {
    const pairs = Array.from(attributes.matchAll(attribute), ([, name, value]) => [name, value]);
    const values = new Map(pairs as [string, string][]);
    if (!localAttributes.some((name) => values.has(name))) continue;
    const isWhole = pairs.length === 4 && values.size === 4;
    const hasRest = attributes.replace(attribute, '').trim() !== '';
    const ordinal = values.get('ordinal') ?? '';
    const tag = asReference(unescapeXml(values.get('file') ?? ''), Number(ordinal));
    if (
      !isWhole ||
      hasRest ||
      !tag ||
      values.get('source') !== 'local-path' ||
      values.get('source-version') !== '1' ||
      String(tag.ordinal) !== ordinal ||
      tags.some((other) => other.ordinal === tag.ordinal)
    ) {
      return undefined;
    }
    tags.push({ ...tag, rawTag });
  }
  return tags;
}

function asReference(path: unknown, ordinal: unknown): LocalImageReference | undefined {
  if (typeof path !== 'string' || !isLocalPath(path)) return undefined;
  if (typeof ordinal !== 'number' || !Number.isSafeInteger(ordinal) || ordinal < 0) {
    return undefined;
  }
  return { source: { kind: 'local-path', path }, ordinal };
}

const entities: Record<string, string> = {
  '&amp;': '&',
  '&quot;': '"',
  '&apos;': "'",
  '&lt;': '<',
  '&gt;': '>',
};

function escapeXml(text: string): string {
  const names = Object.keys(entities);
  return text.replace(
    /[&"'<>]/g,
    (character) => names.find((name) => entities[name] === character) ?? character,
  );
}

function unescapeXml(text: string): string | undefined {
  const plain = text.replace(/&(?:amp|quot|apos|lt|gt);/g, (name) => entities[name] ?? name);
  return /&(?!(?:amp|quot|apos|lt|gt);)/.test(text) ? undefined : plain;
}

function encodeBase64Url(text: string): string {
  const bytes = Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte));
  return btoa(bytes.join(''))
    .replace(/(?<!=)=+$/, '')
    .replaceAll('+', '-')
    .replaceAll('/', '_');
}

function decodeBase64Url(text: string): string | undefined {
  if (!/^[\w-]+$/.test(text)) return undefined;
  try {
    const bytes = atob(text.replaceAll('-', '+').replaceAll('_', '/'));
    const data = Uint8Array.from(bytes, (character) => character.charCodeAt(0));
    return new TextDecoder('utf-8', { fatal: true }).decode(data);
  } catch {
    return undefined;
  }
}
