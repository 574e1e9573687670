import { isRecord } from '#shared/json.ts';
import { isFilledText } from './envelope.ts';

/** What the account service says of a user beside who they are, such as "role:designer". */
export interface UserTag {
  group: string;
  code: string;
}

/** From any of the forms in which tags come: one or a list of them, or lists of codes by their group. */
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
