import path from 'node:path';
import { getAwarenessDir } from '../store/awareness-paths.ts';
import { readTextFile } from '../store/text-file.ts';
import { trimContent } from './byte-limits.ts';

/** The largest `AGENTS.md` that can be saved. Every session begins with the whole file. */
export const AGENTS_BYTE_LIMIT = 32_768;
const personaByteLimit = 8192;

/** The files that describe how the agent works, in the order in which the model reads them. */
const definitions = [
  { name: 'SOUL.md', description: 'your persona', limitBytes: personaByteLimit },
  {
    name: 'AGENTS.md',
    description: "the user's custom instructions",
    limitBytes: AGENTS_BYTE_LIMIT,
  },
] as const;

export const bootstrapFileNames: readonly string[] = definitions.map(({ name }) => name);

export interface BootstrapFile {
  path: string;
  description: string;
  content: string;
  missing: boolean;
}

export function loadBootstrapFiles(agentName?: string): BootstrapFile[] {
  const directory = getAwarenessDir(agentName);
  return definitions.map(({ name, description, limitBytes }) => {
    const file = path.join(directory, name);
    const content = readTextFile(file);
    return {
      path: file,
      description,
      content: trimContent(content ?? '', file, limitBytes),
      missing: content === undefined,
    };
  });
}

export function isPresent({ missing, content }: BootstrapFile): boolean {
  return !missing && content !== '';
}

/** Returns the text with which a session learns its persona and instructions, or "" if there are none. */
export function buildBootstrapSystemReminder(files: readonly BootstrapFile[]): string {
  const present = files.filter(isPresent);
  if (present.length === 0) return '';
  const blocks = present.map(
    ({ path: file, description, content }) => `Contents of ${file} (${description})\n\n${content}`,
  );
  const introduction =
    'These files say who you are and how the user wants you to work. Follow them.';
  return [introduction, ...blocks].join('\n\n');
}
