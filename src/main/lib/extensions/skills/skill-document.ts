import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { Document, parseDocument, stringify } from 'yaml';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { isShortYaml, parseShortYaml } from '#platform/system/short-yaml.ts';
import { decodeText } from '#shared/decode-text.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { SkillHeader } from '#shared/skills/skill-records.ts';

export const skillDocumentName = 'SKILL.md';

export interface SkillDocument {
  header: SkillHeader;
  /** The instructions for the agent. */
  body: string;
  /** Holds every frontmatter key, including unknown ones. */
  data: Record<string, unknown>;
}

const documentLimit = 1024 * 1024;
const marker = '---';
const log = createCategoryLogger('Skills');

interface ParsedText {
  data: Record<string, unknown>;
  content: string;
}

/** Splits a text into frontmatter and content. Invalid YAML counts as content unless `throwOnError` is set. */
export function parseFrontmatter(text: string, { throwOnError = false } = {}): ParsedText {
  const { frontmatter, body } = splitDocument(text);
  if (frontmatter === undefined) return { data: {}, content: text };
  try {
    const data = parseShortYaml(frontmatter);
    return { data: isRecord(data) ? data : {}, content: body };
  } catch (error) {
    if (throwOnError) throw error;
    return { data: {}, content: text };
  }
}

/** Returns the body preceded by the frontmatter, or the body alone if the data is empty. */
export function stringifyFrontmatter(body: string, data: Record<string, unknown> = {}): string {
  if (Object.keys(data).length === 0) return body;
  const header = stringify(data, { lineWidth: 0, singleQuote: false });
  return `${marker}\n${header}${marker}\n${body}`;
}

/** Returns the document with a new name and, if given, a new description. */
export function injectMetadataToSkillMd(text: string, name: string, description?: string): string {
  const changes = { name, ...(description !== undefined && { description }) };
  const { frontmatter, body } = splitDocument(text);
  if (frontmatter === undefined) return stringifyFrontmatter(`\n${text}`, changes);
  const { data } = parseFrontmatter(text);
  return stringifyFrontmatter(`\n${body.trimStart()}`, { ...data, ...changes });
}

/** Parses a document. Throws an error whose message is a "SKILL_MD_" code if it is invalid. */
export function parseSkillMdStrict(text: string): SkillDocument {
  if (!splitDocument(text).frontmatter?.trim()) throw new CodedError('SKILL_MD_NO_FRONTMATTER');
  const { data } = readStrictly(text);
  if (Object.keys(data).length === 0) throw new CodedError('SKILL_MD_NO_FRONTMATTER');
  if (!readLine(data.name)) throw new CodedError('SKILL_MD_MISSING_NAME');
  return parseSkillMd(text);
}

/** Parses a document that may be incomplete or malformed. The name is empty if it has none. */
export function parseSkillMd(text: string): SkillDocument {
  const { data, content } = parseLeniently(text);
  return { header: toHeader(readLine(data.name), data), body: content, data };
}

export function skillDocumentPath(directory: string): string {
  return path.join(directory, skillDocumentName);
}

/**
 * Reads a SKILL.md. Logs a warning and returns undefined if it is invalid or a link, which could
 * expose any of the user's files.
 */
export async function readNamedSkillMd(
  file: string,
  parseDocumentText = parseSkillMd,
): Promise<SkillDocument | undefined> {
  try {
    const document = parseDocumentText(await readSkillText(file));
    if (!document.header.name) throw new CodedError('SKILL_MD_MISSING_NAME');
    return document;
  } catch (error) {
    const code = errorCode(error);
    if (code !== 'BATCH_ITEM_TOO_LARGE' && !code?.startsWith('SKILL_MD_')) throw error;
    log.warn('Skipping skill with invalid metadata', { file, code });
    return undefined;
  }
}

/** Updates frontmatter keys, preserving comments and key order. */
export async function updateSkillMd(
  directory: string,
  changes: Record<string, string | number | boolean | undefined>,
): Promise<void> {
  const file = skillDocumentPath(directory);
  const text = await readSkillText(file);
  const { frontmatter, body } = splitDocument(text);
  const document =
    frontmatter === undefined ? new Document({}) : parseDocument(quoteTexts(frontmatter));
  if (document.errors.length > 0) throw new CodedError('SKILL_MD_YAML_PARSE_ERROR');
  for (const [key, value] of Object.entries(changes)) {
    if (value === undefined) document.delete(key);
    else document.set(key, value);
  }
  const header = document.toString({ lineWidth: 0 });
  await writeFileAtomic(file, `${marker}\n${header}${marker}\n${body}`, { mode: 0o644 });
}

/**
 * Reads a document in whatever encoding an editor has saved it, because it may be written back. Throws for a link, which
 * could expose any of the user's files.
 */
export async function readSkillText(file: string): Promise<string> {
  if (!(await lstat(file)).isFile()) throw new CodedError('SKILL_MD_NOT_A_FILE');
  return decodeText(await readBoundedFile(file, documentLimit));
}

/** Without a closing marker there is no frontmatter either, and the whole text is the body. */
function splitDocument(text: string): { frontmatter?: string; body: string } {
  const lines = text.trimStart().split('\n');
  const end = lines.findIndex((line, index) => index > 0 && line.trim() === marker);
  if (!lines[0]?.startsWith(marker) || end < 0) return { body: text };
  // A carriage return that no line feed follows is an error in YAML.
  const frontmatter = lines.slice(1, end).map((line) => line.replace(/\r$/, ''));
  return { frontmatter: frontmatter.join('\n'), body: lines.slice(end + 1).join('\n') };
}

function readStrictly(text: string): ParsedText {
  try {
    return parseWritten(text);
  } catch (error) {
    throw new CodedError('SKILL_MD_YAML_PARSE_ERROR', { cause: error });
  }
}

function parseLeniently(text: string): ParsedText {
  try {
    return parseWritten(text);
  } catch {
    return { data: {}, content: text };
  }
}

/** Parses a document as people write it: without the quotes that YAML requires, for example around a colon. */
function parseWritten(text: string): ParsedText {
  try {
    return parseFrontmatter(text, { throwOnError: true });
  } catch {
    const { frontmatter = '', body } = splitDocument(text);
    const data = parseShortYaml(quoteTexts(frontmatter));
    return { data: isRecord(data) ? data : {}, content: body };
  }
}

/** Puts quotes around the texts that are not valid YAML without. Changes nothing in valid frontmatter. */
function quoteTexts(frontmatter: string): string {
  try {
    parseShortYaml(frontmatter);
    return frontmatter;
  } catch {
    if (!isShortYaml(frontmatter)) throw new CodedError('SKILL_MD_YAML_PARSE_ERROR');
  }
  const entries = /^([\w-]+:[ \t]+)(\S.*(?:\n[ \t]+\S.*)*)$/gm;
  return frontmatter.replaceAll(entries, (entry: string, key: string, value: string) => {
    const isOpenList = /^[[{][^\]}]*$/.test(value);
    if (isOpenList || parseDocument(entry).errors.length === 0) return entry;
    const line = value.replaceAll(/(?<!\s)\s*\n\s*/g, ' ');
    return key + JSON.stringify(line.replace(/^(["'])(.*)\1$/, '$2'));
  });
}

function toHeader(name: string, data: Record<string, unknown>): SkillHeader {
  // Keys may be written with hyphens or underscores.
  const read = (key: string): unknown => data[key] ?? data[key.replaceAll('-', '_')];
  const text = (key: string): string | undefined => readLine(read(key)) || undefined;
  return {
    name,
    nameZh: text('name_zh'),
    nameEn: text('name_en'),
    description: text('description') ?? '',
    descriptionZh: text('description_zh'),
    descriptionEn: text('description_en'),
    version: text('version'),
    disabled: data.disabled === true,
    userInvocable: String(read('user-invocable')).toLowerCase() !== 'false',
    argumentHint: text('argument-hint'),
    argumentHintZh: text('argument-hint-zh'),
    argumentHintEn: text('argument-hint-en'),
    installSource: text('install_source'),
    installMethod: text('install_method'),
    skillId: text('skill_id'),
    shareId: text('share_id'),
  };
}

/** Collapses line breaks, which could otherwise forge an entry in a list of skills. */
function readLine(value: unknown): string {
  return typeof value === 'string' ? value.replaceAll(/[\s\p{Cc}]+/gu, ' ').trim() : '';
}
