import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { buildZip } from '#main/lib/system/test/archives.ts';

/** Writes the files below the directory and returns it. Objects become JSON. */
export function writeTree(directory: string, files: Record<string, string | object>): string {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(directory, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  }
  return directory;
}

export function markdown(fields: Record<string, string>, body = 'Do it.'): string {
  const lines = Object.entries(fields).map(([key, value]) => `${key}: ${value}\n`);
  return `---\n${lines.join('')}---\n${body}\n`;
}

/** Returns the files of a plugin with one skill, one command and one connector, as people publish them. */
export function salesKit(manifest: object = {}): Record<string, string | object> {
  return {
    '.claude-plugin/plugin.json': { name: 'sales-kit', version: '1.0.0', ...manifest },
    'skills/quotes/SKILL.md': markdown({ name: 'quotes', description: 'Writes quotes' }),
    'commands/follow-up.md': markdown({ description: 'Writes a follow-up' }, 'Write to $ARGUMENTS'),
    '.mcp.json': { mcpServers: { crm: { command: 'crm-server' } } },
    'README.md': '# Sales',
  };
}

/** Returns a zipped package. Objects become JSON. */
export const zipOf = (files: Record<string, string | object>, folder = ''): Promise<Buffer> =>
  buildZip(
    Object.fromEntries(
      Object.entries(files).map(([name, content]) => [
        folder + name,
        typeof content === 'string' ? content : JSON.stringify(content),
      ]),
    ),
  );
