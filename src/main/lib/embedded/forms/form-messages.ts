import type { ReadResourceResult } from '@modelcontextprotocol/client';
import { A2uiMessageListWrapperSchema, A2uiMessageSchema } from '@a2ui/web_core/v0_9';
import { A2UI_MIME_TYPE, type FormDraft, type FormMessage } from '#shared/embedded-apps/forms.ts';
import { isRecord, parseJson } from '#shared/json.ts';

export const FORM_PROTOCOL_VERSION = 'v0.9';

const supportedCatalogs = ['https://a2ui.org/specification/v0_9/catalogs/basic/catalog.json'];
const maxPayloadBytes = 1024 * 1024;
const maxMessages = 2048;
const maxPathLength = 2048;
const forbiddenSegments = ['__proto__', 'prototype', 'constructor'];

/** The surfaces of a form, each with the ids of its components. */
export type OwnedSurfaces = Map<string, Set<string>>;

/** Reads the messages of a form from JSON or JSON lines. Throws if one of them is invalid. */
export function parseA2uiPayload(text: string): FormMessage[] {
  if (Buffer.byteLength(text) > maxPayloadBytes) {
    throw new RangeError('A2UI payload exceeds the 1 MiB limit');
  }
  const messages = readMessageList(text.trim());
  if (messages.length > maxMessages) {
    throw new RangeError('A2UI payload contains too many messages');
  }
  return messages.map((message) => {
    const { version } = A2uiMessageSchema.parse(message);
    if (version === FORM_PROTOCOL_VERSION) return message as FormMessage;
    throw new Error(`Unsupported A2UI protocol version: ${version}`);
  });
}

function readMessageList(text: string): unknown[] {
  if (text === '') return [];
  const value = parseJson(text);
  if (value === undefined) {
    const lines = text.split(/\r?\n/).filter((line) => line.trim() !== '');
    return lines.map((line): unknown => JSON.parse(line));
  }
  if (Array.isArray(value)) return value;
  const isWrapper = A2uiMessageListWrapperSchema.safeParse(value).success;
  return isWrapper ? (value as { messages: unknown[] }).messages : [value];
}

/** Returns the messages within a tool's result, except those that are only for the agent. */
export function readA2uiContent(content: readonly unknown[]): FormMessage[] {
  return content.filter(isRecord).flatMap(({ type, resource, annotations }) => {
    const audience = isRecord(annotations) ? annotations.audience : undefined;
    const isForUser = !Array.isArray(audience) || audience.includes('user');
    if (type !== 'resource' || !isRecord(resource) || !isForUser) return [];
    const { mimeType, text } = resource;
    return mimeType === A2UI_MIME_TYPE && typeof text === 'string' ? parseA2uiPayload(text) : [];
  });
}

/** Returns the text of a form from the answer to `resources/read`. */
export function readFormResource(result: ReadResourceResult, uri: string): string {
  if (!isRecord(result) || !Array.isArray(result.contents)) {
    throw new Error('A2UI presentation resource response is invalid');
  }
  const [text, ...others] = result.contents.flatMap((entry) =>
    entry.uri === uri && entry.mimeType === A2UI_MIME_TYPE && 'text' in entry ? [entry.text] : [],
  );
  if (text === undefined || others.length > 0) {
    throw new Error('A2UI presentation resource must contain one exact MIME match');
  }
  return text;
}

/** Notes which surfaces and components the messages create. Throws if one changes a surface that is not there. */
export function applyA2uiMessages(
  surfaces: OwnedSurfaces,
  messages: readonly FormMessage[],
): OwnedSurfaces {
  const next = new Map(Array.from(surfaces, ([id, components]) => [id, new Set(components)]));
  for (const message of messages) {
    const parsed = A2uiMessageSchema.parse(message);
    if ('createSurface' in parsed) {
      const { surfaceId, catalogId } = parsed.createSurface;
      if (!supportedCatalogs.includes(catalogId)) {
        throw new Error('A2UI surface requested an unsupported catalog');
      }
      next.set(surfaceId, new Set());
    } else if ('updateComponents' in parsed) {
      const { surfaceId, components } = parsed.updateComponents;
      const owned = next.get(surfaceId);
      if (!owned) throw new Error('A2UI component update has no owned surface');
      for (const { id } of components) if (id !== undefined) owned.add(id);
    } else if ('updateDataModel' in parsed) {
      if (!next.has(parsed.updateDataModel.surfaceId)) {
        throw new Error('A2UI data update has no owned surface');
      }
    } else if (!next.delete(parsed.deleteSurface.surfaceId)) {
      throw new Error('A2UI delete requested an unowned surface');
    }
  }
  return next;
}

export function isValidDraftPath(path: string): boolean {
  if (!path.startsWith('/') || path.length < 2 || path.length > maxPathLength) return false;
  const segments = path.slice(1).split('/');
  return segments.every(
    (segment) => !forbiddenSegments.includes(segment.replaceAll('~1', '/').replaceAll('~0', '~')),
  );
}

/** Adds the patches. Each replaces the earlier drafts at and below its place. */
export function mergeDrafts(
  drafts: readonly FormDraft[],
  patches: readonly FormDraft[],
): FormDraft[] {
  return patches.reduce<FormDraft[]>(
    (merged, patch) => [...merged.filter((draft) => !isCovered(draft, patch)), patch],
    [...drafts],
  );
}

/** Returns the messages that have the same effect as the drafts. */
export function toDataMessages(drafts: readonly FormDraft[]): FormMessage[] {
  return drafts.map(({ surfaceId, path, value }) => ({
    version: FORM_PROTOCOL_VERSION,
    updateDataModel: { surfaceId, path, value },
  }));
}

/** Leaves out the messages whose effect a later one has replaced, so that a form that is used for long stays small. */
export function withoutReplaced(messages: readonly FormMessage[]): FormMessage[] {
  const kept: FormMessage[] = [];
  const laterData: Place[] = [];
  const replacedSurfaces = new Set<string>();
  for (const message of messages.toReversed()) {
    const parsed = A2uiMessageSchema.parse(message);
    const { surfaceId } = Object.values(parsed).find(isRecord) as { surfaceId: string };
    if (replacedSurfaces.has(surfaceId)) continue;
    if ('deleteSurface' in parsed) {
      replacedSurfaces.add(surfaceId);
      continue;
    }
    if ('createSurface' in parsed) replacedSurfaces.add(surfaceId);
    if ('updateDataModel' in parsed) {
      const place = { surfaceId, path: parsed.updateDataModel.path ?? '/' };
      if (laterData.some((later) => isCovered(place, later))) continue;
      laterData.push(place);
    }
    kept.push(message);
  }
  return kept.toReversed();
}

type Place = Pick<FormDraft, 'surfaceId' | 'path'>;

function isCovered(place: Place, by: Place): boolean {
  if (place.surfaceId !== by.surfaceId) return false;
  return by.path === '/' || place.path === by.path || place.path.startsWith(`${by.path}/`);
}
