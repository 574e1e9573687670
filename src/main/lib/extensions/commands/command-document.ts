import { parsePublishedDocument } from '../plugins/package/frontmatter.ts';
import { parseFrontmatter } from '../skills/skill-document.ts';

/** The fields of a command's frontmatter. A field is set only if its key holds a text. */
export interface CommandHeader {
  name?: string;
  nameEn?: string;
  description?: string;
  descriptionZh?: string;
  descriptionEn?: string;
  argumentHint?: string;
}

export interface CommandDocument extends CommandHeader {
  /** The prompt that the command stands for. */
  body: string;
}

const headerKeys = {
  name: 'name',
  nameEn: 'name_en',
  description: 'description',
  descriptionZh: 'description_zh',
  descriptionEn: 'description_en',
  argumentHint: 'argument-hint',
} as const satisfies Record<keyof CommandHeader, string>;

/** Splits a command file into its fields and its prompt. A malformed frontmatter yields no fields. */
export function parseCommandDocument(text: string): CommandDocument {
  const { data } = parseFrontmatter(text);
  const fields = Object.entries(headerKeys).flatMap(([field, key]) =>
    typeof data[key] === 'string' ? [[field, data[key]] as const] : [],
  );
  return { ...Object.fromEntries(fields), body: parsePublishedDocument(text).body.trim() };
}

const placeholder = /\$ARGUMENTS\b/g;

/**
 * Returns the prompt with the arguments in place of `$ARGUMENTS`. A prompt without it gets them at its end, so that
 * they are never lost. "$5" stays as it is, because prompts also speak of money.
 */
export function expandCommandTemplate(body: string, argumentText: string): string {
  const given = argumentText.trim();
  // The replacement is a function, so that "$&" in an argument is not expanded.
  const prompt = body.replaceAll(placeholder, () => given);
  const isUsed = body.search(placeholder) !== -1;
  return isUsed || given === '' ? prompt : `${prompt}\n\n${given}`;
}
