import type { PluginSkillFields } from '#shared/plugins/plugin-records.ts';
import { parseFrontmatter } from '../../skills/skill-document.ts';

const block = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)(?<=\n)---/;
const blockIndicators = ['|', '>', '|-', '>-'];

/**
 * Reads frontmatter line by line, so that published documents with invalid YAML still load. Every value is a
 * string; lists and nested maps are ignored.
 */
export function parsePluginFrontmatter(text: string): Map<string, string> {
  const fields = new Map<string, string>();
  const lines = readBlock(text)?.split(/\r?\n/) ?? [];
  for (let index = 0; index < lines.length; index++) {
    const line = lines[index]!;
    const colon = line.indexOf(':');
    if (colon < 0 || /^\s/.test(line)) continue;
    const key = line.slice(0, colon).trim();
    let value = line.slice(colon + 1).trim();
    if (blockIndicators.includes(value)) {
      const separator = value.startsWith('|') ? '\n' : ' ';
      const end = lines.findIndex((next, position) => position > index && !/^\s/.test(next));
      const content = lines.slice(index + 1, end < 0 ? lines.length : end);
      index += content.length;
      value = content.map((next) => next.trimStart()).join(separator);
    } else if (/^(?:".*"|'.*')$/.test(value) && value.length > 1) {
      value = value.slice(1, -1);
    } else if (value) {
      // An indented line continues a text. Below a key without one it belongs to a list or a nested map.
      while (/^\s+\S/.test(lines[index + 1] ?? '')) value += ` ${lines[++index]!.trim()}`;
    }
    if (key) fields.set(key, value);
  }
  return fields;
}

/** Returns the name in the frontmatter, or undefined if it has none. */
export function readFrontmatterName(text: string): string | undefined {
  for (const line of readBlock(text)?.split(/\r?\n/) ?? []) {
    const colon = line.indexOf(':');
    if (colon < 0 || line.slice(0, colon).trim() !== 'name') continue;
    const value = line.slice(colon + 1).trim();
    return value.replace(/^["']/, '').replace(/["']$/, '') || undefined;
  }
  return undefined;
}

/** Returns the fields of a plugin's SKILL.md. */
export function parseSkillMd(text: string): PluginSkillFields {
  const fields = parsePluginFrontmatter(text);
  const readEither = (key: string): string | undefined =>
    fields.get(key) ?? fields.get(key.replaceAll('-', '_'));
  const userInvocable = readEither('user-invocable');
  return {
    name: fields.get('name') ?? '',
    nameCn: fields.get('name_zh'),
    nameEn: fields.get('name_en'),
    description: fields.get('description') ?? '',
    descriptionZh: fields.get('description_zh'),
    descriptionEn: fields.get('description_en'),
    userInvocable:
      userInvocable === undefined ? undefined : userInvocable.toLowerCase() !== 'false',
    argumentHint: readEither('argument-hint'),
    argumentHintZh: readEither('argument-hint-zh'),
    argumentHintEn: readEither('argument-hint-en'),
  };
}

/** Returns the document without its frontmatter. */
export function removeFrontmatter(text: string): string {
  const found = block.exec(text);
  if (!found) return text;
  return text.slice(found[0].length).replace(/^.*(?:\r?\n|$)/, '');
}

/**
 * Splits a document into its frontmatter and its body. Invalid YAML, which other applications tolerate, is read line by
 * line.
 */
export function parsePublishedDocument(text: string): {
  data: Record<string, unknown>;
  body: string;
} {
  try {
    const { data, content } = parseFrontmatter(text, { throwOnError: true });
    return { data, body: content };
  } catch {
    return {
      data: Object.fromEntries(parsePluginFrontmatter(text)),
      body: removeFrontmatter(text),
    };
  }
}

function readBlock(text: string): string | undefined {
  return block.exec(text)?.[1];
}
