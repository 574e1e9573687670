import { isDeepStrictEqual } from 'node:util';
import { stringify } from 'yaml';
import * as z from 'zod';
import { parseShortYaml } from '#platform/system/short-yaml.ts';
import type { ReferenceKitInputSuggestion } from '#shared/reference-kits/records.ts';
import { logFailure, ReferenceKitDataError } from './errors.ts';
import type {
  ReferenceKitCover,
  ReferenceKitDocument,
  ReferenceKitFrontmatter,
  ReferenceKitPersonalResource,
} from './types.ts';

const versionPattern = /^\d{1,6}\.\d{1,6}\.\d{1,6}(?:-[\w.]{1,32})?$/;
/** The line that ends the frontmatter. What follows is the text. */
const documentEnd = /\n---(?:\r?\n|$)/g;
const yamlKey = /^[a-z]\w*$/;
const yamlValue = /^ (?:".*"|null|true|false|-?\d{1,15}(?:\.\d{1,15})?|\[\]|\{\})$/s;

const measure = z.union([z.string(), z.number()]).nullable();

const personalResource = z.looseObject({
  path: z.string(),
  file_name: z.string(),
  file_size: measure,
});
const marketResource = z.looseObject({
  path: z.string().nullable(),
  downloaded: z.boolean(),
  file_name: z.string(),
  file_type: z.union([z.string(), z.number()]),
  file_size: measure,
  duration: measure,
  cover_path: z.string().nullable(),
  cover_origin: z.string().nullable(),
  origin: z.string(),
});

const extension = {
  last_used_at: z.string().nullable(),
  covers: z
    .array(
      z.looseObject({
        path: z.string().nullable(),
        origin: z.string().optional(),
        thumbnail_path: z.string().optional(),
      }),
    )
    .optional(),
  input_suggestions: z
    .array(z.looseObject({ name: z.string(), description: z.string() }))
    .optional(),
  source_session_id: z.string().optional(),
  market: z.looseObject({ id: z.string() }).optional(),
  tags: z.array(z.string()).optional(),
  categories: z.array(z.string()).optional(),
};

/** Admits further keys, which later versions may write. */
const frontmatterSchema: z.ZodType<ReferenceKitFrontmatter> = z.looseObject({
  schema: z.literal('reference-kit/v1'),
  name: z.string(),
  name_display: z.string().optional(),
  name_en: z.string().optional(),
  name_cn: z.string().optional(),
  version: z.string(),
  description: z.string(),
  created_at: z.string(),
  updated_at: z.string(),
  revision: z.int().min(1),
  recommended_prompt: z.string().optional(),
  recommended_inputs: z.string().optional(),
  ext: z.discriminatedUnion('source', [
    z.looseObject({
      ...extension,
      source: z.literal('personal'),
      resources: z.array(personalResource),
    }),
    z.looseObject({
      ...extension,
      source: z.literal('market'),
      resources: z.array(marketResource),
    }),
  ]),
});

interface DocumentContent {
  frontmatter: ReferenceKitFrontmatter;
  markdown: string;
}

/** Parses the text of a kit's document. Throws "readFailed" if it is invalid. */
export function readReferenceKitDocument(raw: string, dirName: string): ReferenceKitDocument {
  const content = parseDocument(raw);
  return { dirName, ...content, nameMismatch: content.frontmatter.name !== dirName };
}

/** Returns the text of a document. Throws "saveFailed" if it would not read back as it was given. */
export function writeReferenceKitDocument(
  frontmatter: ReferenceKitFrontmatter,
  markdown: string,
): string {
  let step = 'serialize';
  try {
    const header = stringify(frontmatter, {
      defaultStringType: 'QUOTE_DOUBLE',
      defaultKeyType: 'PLAIN',
      lineWidth: 0,
      doubleQuotedMinMultiLineLength: Infinity,
      aliasDuplicateObjects: false,
    });
    const raw = `---\n${header}---\n${markdown}`;
    step = 'verify';
    if (isDeepStrictEqual(parseDocument(raw), { frontmatter, markdown })) return raw;
    throw new Error('The document reads back differently');
  } catch (error) {
    const failure = new ReferenceKitDataError('saveFailed', { cause: error });
    throw logFailure(failure, step, 'saveFailed', 'Reference kit document save failed');
  }
}

interface PersonalKitInput {
  name_display: string;
  version: string;
  description: string;
  recommended_prompt?: string;
  input_suggestions?: ReferenceKitInputSuggestion[];
  markdown: string;
}

interface PersonalKitMeta {
  name: string;
  publishedAt: string;
  resources: ReferenceKitPersonalResource[];
  covers: ReferenceKitCover[];
  sourceSessionId?: string;
}

/** Returns the document of a new personal kit. */
export function buildPersonalReferenceKitDocument(
  input: PersonalKitInput,
  { name, publishedAt, resources, covers, sourceSessionId }: PersonalKitMeta,
): string {
  if (!versionPattern.test(input.version)) throw new ReferenceKitDataError('invalidInput');
  const { recommended_prompt: prompt, input_suggestions: inputs = [] } = input;
  const frontmatter = validate({
    schema: 'reference-kit/v1',
    name,
    name_display: input.name_display,
    version: input.version,
    description: input.description,
    created_at: publishedAt,
    updated_at: publishedAt,
    revision: 1,
    ...(prompt && { recommended_prompt: prompt }),
    ext: {
      source: 'personal',
      resources,
      covers,
      last_used_at: null,
      ...(inputs.length > 0 && { input_suggestions: inputs }),
      ...(sourceSessionId && { source_session_id: sourceSessionId }),
    },
  });
  return writeReferenceKitDocument(frontmatter, input.markdown);
}

/** Returns the document of a personal kit with other labels. Its name and folder stay. */
export function renameReferenceKitDocument(
  raw: string,
  { nameDisplay, description }: { nameDisplay: string; description: string },
  now: string,
): string {
  const { frontmatter, markdown } = parseDocument(raw);
  if (frontmatter.ext.source !== 'personal') throw new ReferenceKitDataError('invalidInput');
  const renamed = validate({
    ...frontmatter,
    updated_at: now,
    revision: frontmatter.revision + 1,
    name_display: nameDisplay,
    description,
  });
  return writeReferenceKitDocument(renamed, markdown);
}

/** Returns the document with another time of its last use. Everything else stays as it was written, if possible. */
export function markReferenceKitDocumentUsed(raw: string, now: string): string {
  try {
    const { frontmatter, markdown } = parseDocument(raw);
    const used = validate({ ...frontmatter, ext: { ...frontmatter.ext, last_used_at: now } });
    const edited = raw.replace(/^( +last_used_at:) .*$/m, (_line, key: string) => {
      return `${key} ${JSON.stringify(now)}`;
    });
    return readsAs(edited, { frontmatter: used, markdown })
      ? edited
      : writeReferenceKitDocument(used, markdown);
  } catch (error) {
    if (error instanceof ReferenceKitDataError && error.code === 'saveFailed') throw error;
    const failure = new ReferenceKitDataError('saveFailed', { cause: error });
    throw logFailure(
      failure,
      'mark-used',
      'saveFailed',
      'Reference kit usage serialization failed',
    );
  }
}

function readsAs(raw: string, expected: DocumentContent): boolean {
  try {
    return isDeepStrictEqual(parseDocument(raw), expected);
  } catch {
    return false;
  }
}

function validate(frontmatter: ReferenceKitFrontmatter): ReferenceKitFrontmatter {
  const { success, data, error } = frontmatterSchema.safeParse(frontmatter);
  if (!success) throw new ReferenceKitDataError('invalidInput', { cause: error });
  return data;
}

function parseDocument(raw: string): DocumentContent {
  const start = raw.indexOf('\n') + 1;
  documentEnd.lastIndex = start - 1;
  const end = documentEnd.exec(raw);
  if (!end || !/^---\r?\n$/.test(raw.slice(0, start))) {
    throw new ReferenceKitDataError('readFailed');
  }
  const header = raw.slice(start, end.index + 1);
  try {
    const data = readWrittenYaml(header) ?? parseShortYaml(header);
    return {
      frontmatter: frontmatterSchema.parse(data),
      markdown: raw.slice(documentEnd.lastIndex),
    };
  } catch (error) {
    throw new ReferenceKitDataError('readFailed', { cause: error });
  }
}

/**
 * Parses YAML as `writeReferenceKitDocument` writes it, many times faster than the library, and at any length. Returns
 * undefined for any other YAML.
 */
function readWrittenYaml(text: string): unknown {
  const lines = text.split('\n');
  if (lines.pop() !== '') return undefined;
  let next = 0;

  const readKey = (indent: number): string | undefined => {
    const line = lines[next]!;
    const colon = line.indexOf(':', indent);
    const key = line.slice(indent, Math.max(colon, indent));
    return yamlKey.test(key) ? key : undefined;
  };
  const readMap = (indent: number): Record<string, unknown> => {
    const fields: Record<string, unknown> = {};
    do {
      const key = readKey(indent);
      if (key === undefined || Object.hasOwn(fields, key)) throw new SyntaxError('Not a new field');
      const rest = lines[next]!.slice(indent + key.length + 1);
      next += 1;
      fields[key] = rest === '' ? readBlock(indent) : readYamlValue(rest);
    } while (indentOf(lines[next]) === indent && lines[next]![indent] !== '-');
    return fields;
  };
  const readList = (indent: number): unknown[] => {
    const items: unknown[] = [];
    do {
      // The first field of a map stands behind the hyphen.
      if (readKey(indent + 2) !== undefined) items.push(readMap(indent + 2));
      else {
        items.push(readYamlValue(lines[next]!.slice(indent + 1)));
        next += 1;
      }
    } while (indentOf(lines[next]) === indent && lines[next]!.startsWith('- ', indent));
    return items;
  };
  const readBlock = (parentIndent: number): unknown => {
    const indent = indentOf(lines[next]);
    if (indent <= parentIndent) throw new SyntaxError('Not a block');
    return lines[next]!.startsWith('- ', indent) ? readList(indent) : readMap(indent);
  };

  try {
    const fields = readMap(0);
    return next === lines.length ? fields : undefined;
  } catch {
    return undefined;
  }
}

/** Parses a value with the space before it. The values that the writer gives are also JSON. */
function readYamlValue(text: string): unknown {
  if (text.startsWith(' "') && text.indexOf('"', 2) === text.length - 1 && !text.includes('\\')) {
    return text.slice(2, -1);
  }
  if (!yamlValue.test(text)) throw new SyntaxError('Not a plain value');
  return JSON.parse(text);
}

function indentOf(line: string | undefined): number {
  let indent = 0;
  while (line?.[indent] === ' ') indent += 1;
  return line === undefined ? -1 : indent;
}
