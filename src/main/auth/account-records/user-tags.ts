import { isRecord } from '#shared/json.ts';
import { isFilledText } from './envelope.ts';

/** A label that the account service attaches to a user, such as "role:designer". */
export interface UserTag {
  group: string;
  code: string;
}

/** Reads one tag, a list of tags, or lists of codes by group. Returns null if there are none. */
export function normalizeUserTags(value: unknown): UserTag[] | null {
  const tags = readTags(value);
  if (tags.length === 0) return null;
  const unique = new Map(tags.map((tag) => [`${tag.group}:${tag.code}`, tag]));
  return Array.from(unique.values());
}

function readTags(value: unknown): UserTag[] {
  if (Array.isArray(value)) return value.flatMap((item) => readTag(item) ?? []);
  const tag = readTag(value);
  if (tag) return [tag];
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([group, codes]) =>
    [codes].flat().flatMap((code) => (isFilledText(code) ? { group, code } : [])),
  );
}

function readTag(value: unknown): UserTag | undefined {
  if (typeof value === 'string') {
    const [, group, code] = /^([^:]+):(.+)$/.exec(value.trim()) ?? [];
    return group && code ? { group, code } : undefined;
  }
  if (!isRecord(value) || !isFilledText(value.group) || !isFilledText(value.code)) return undefined;
  return { ...value, group: value.group, code: value.code };
}
