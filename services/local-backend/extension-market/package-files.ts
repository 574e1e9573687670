import { createHash } from 'node:crypto';
import { parseShortYaml } from '#platform/system/short-yaml.ts';
import { isRecord, parseJson } from '#shared/json.ts';

export type PackageFiles = ReadonlyMap<string, Uint8Array>;

export function digestOf(data: Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

export function readText(files: PackageFiles, name: string): string | undefined {
  const content = files.get(name);
  return content && new TextDecoder().decode(content);
}

/**
 * Returns the fields at the head of a Markdown document. Many published skills have invalid YAML there, for example an
 * unquoted colon in the description. Their fields are read line by line, as the application does.
 */
export function readFrontmatter(document: string | undefined): Record<string, unknown> {
  const [, header = ''] = /^---\r?\n([\s\S]*?)\r?\n---/.exec(document ?? '') ?? [];
  try {
    const data: unknown = parseShortYaml(header);
    return isRecord(data) ? data : {};
  } catch {
    const lines = header.matchAll(/^([\w-]+):[ \t]*(.*?)\r?$/gm);
    return Object.fromEntries(Array.from(lines, ([, key, value]) => [key, value]));
  }
}

export function readPluginManifest(files: PackageFiles): Record<string, unknown> {
  const text =
    readText(files, '.dovri-plugin/plugin.json') ?? readText(files, '.claude-plugin/plugin.json');
  const manifest = parseJson(text ?? '');
  return isRecord(manifest) ? manifest : {};
}
