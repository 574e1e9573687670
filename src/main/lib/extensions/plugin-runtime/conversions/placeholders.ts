import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { decodeText } from '#shared/decode-text.ts';
import { isPlainRecord } from '#shared/json.ts';
import { ensureOwnedPath } from '../owned-paths.ts';

/** The variable under which converted plugins refer to their own folder. */
export const pluginRootPlaceholder = '${CLAUDE_PLUGIN_ROOT}';

/** Replaces the variables of the project's directory by those of Nuvik Code, in all texts of the value. */
export function nuvikProjectPlaceholder<Value>(value: Value): Value {
  return mapTexts(value, isPlainRecord, (text) =>
    text
      .replaceAll('${DOVRI_PROJECT_DIR}', '${NUVIK_PROJECT_DIR}')
      .replaceAll('$DOVRI_PROJECT_DIR', '${NUVIK_PROJECT_DIR}'),
  );
}

/** Replaces all spellings of the plugin root variable by the one that engines know, in all texts of the value. */
export function normalizePluginRoot<Value>(value: Value): Value {
  return mapTexts(value, isObject, (text) =>
    normalizeDovriPluginRoot(text).replaceAll('$CLAUDE_PLUGIN_ROOT', pluginRootPlaceholder),
  );
}

/** Replaces the plugin root variables in every Markdown file below the root. */
export function normalizeDovriMarkdownPluginRoot(root: string): Promise<void> {
  return rewriteMarkdownFiles(root, normalizeDovriPluginRoot);
}

/** Writes the plugin's real location into every Markdown file below the root, for an engine that expands nothing. */
export function hydrateDirectVudivadazMarkdownPluginRoot(
  root: string,
  location = root,
): Promise<void> {
  return rewriteMarkdownFiles(root, (text) => expandPluginRoot(text, location));
}

/** Replaces the plugin root variables in a text by the plugin's location. */
export function expandPluginRoot(text: string, location: string): string {
  return normalizePluginRoot(text).replaceAll(pluginRootPlaceholder, () => location);
}

/**
 * Replaces the plugin root variables in a command for bash. The location stays one word, even if it has blanks and the
 * command has no quotes.
 */
export function expandPluginRootInCommand(command: string, location: string): string {
  const locations: Record<string, string> = {
    '': location.replaceAll(/[^\p{L}\p{M}\p{N}_./:-]/gu, String.raw`\$&`),
    '"': location.replaceAll(/["$`\\]/g, String.raw`\$&`),
    "'": location.replaceAll("'", String.raw`'\''`),
  };
  // Holds the open quotes, and "" for each parenthesis, in which quotes begin anew: "$(cat "file")".
  const open: string[] = [];
  return normalizePluginRoot(command).replaceAll(
    /["'()]|\$\{CLAUDE_PLUGIN_ROOT\}/g,
    (part, offset: number, text: string) => {
      const quote = open.at(-1) ?? '';
      if (part === pluginRootPlaceholder) return locations[quote]!;
      const previous = text[offset - 1];
      if (quote !== "'" && previous === '\\') return part;
      if (part === (quote || ')')) open.pop();
      else if (part === '(' && (quote === '' || (quote === '"' && previous === '$'))) open.push('');
      else if (quote === '') open.push(part);
      return part;
    },
  );
}

async function rewriteMarkdownFiles(
  root: string,
  rewrite: (text: string) => string,
): Promise<void> {
  const visit = async (directory: string): Promise<void> => {
    for (const entry of await readdir(directory, { withFileTypes: true })) {
      const file = ensureOwnedPath(root, path.join(directory, entry.name));
      if (entry.isDirectory()) await visit(file);
      if (!entry.isFile() || !entry.name.endsWith('.md')) continue;
      const text = await decodeText(await readFile(file));
      const rewritten = rewrite(text);
      if (rewritten !== text) await writeFileAtomic(file, rewritten);
    }
  };
  await visit(root);
}

function normalizeDovriPluginRoot(text: string): string {
  return text
    .replaceAll('${DOVRI_PLUGIN_ROOT}', pluginRootPlaceholder)
    .replaceAll('$DOVRI_PLUGIN_ROOT', pluginRootPlaceholder);
}

function mapTexts<Value>(
  value: Value,
  isWalked: (value: unknown) => value is object,
  rewrite: (text: string) => string,
): Value {
  const map = (entry: unknown): unknown => {
    if (typeof entry === 'string') return rewrite(entry);
    if (Array.isArray(entry)) return entry.map(map);
    if (!isWalked(entry)) return entry;
    return Object.fromEntries(Object.entries(entry).map(([key, field]) => [key, map(field)]));
  };
  return map(value) as Value;
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}
