import { constants } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import {
  parseSkillMdStrict,
  skillDocumentPath,
} from '#main/lib/extensions/skills/skill-document.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';

const maxDocumentBytes = 128 * 1024;
const maxScriptBytes = 512 * 1024;

const matching = (pattern: RegExp, error: string) => z.string(error).regex(pattern, error);
const invalidArguments = 'Invalid script arguments';

export const scriptInputSchema = z.object({
  skillName: matching(/^[A-Za-z\d][\w-]{0,127}$/, 'Invalid Skill folder name'),
  script: matching(
    /^scripts\/(?:[\w-]+\/)*[\w-]+\.(?:sh|py|ps1)$/,
    'Expected a relative .sh, .py or .ps1 file under scripts/',
  ),
  args: z
    .array(matching(/^[^\0]{0,4096}$/, invalidArguments), invalidArguments)
    .max(64, invalidArguments)
    .default([]),
});

export type ScriptInput = z.infer<typeof scriptInputSchema>;

export interface PreparedScript {
  input: ScriptInput;
  /** The skill's directory. */
  cwd: string;
  file: string;
  /** The SHA-256 of the skill's document and the script together. */
  fingerprint: string;
}

/** Throws unless the script belongs to an enabled skill that is installed without links. */
export async function prepare(skillsRoot: string, input: ScriptInput): Promise<PreparedScript> {
  const root = await realpath(skillsRoot);
  let directory = root;
  for (const name of [input.skillName, ...input.script.split('/').slice(0, -1)]) {
    directory = path.join(directory, name);
    const isPlain =
      (await lstat(directory)).isDirectory() && (await realpath(directory)) === directory;
    if (!isPlain) throw new Error('Linked Skill directories are not supported');
  }
  const cwd = path.join(root, input.skillName);
  const document = await readRegularFile(skillDocumentPath(cwd), maxDocumentBytes);
  if (parseSkillMdStrict(document.toString()).header.disabled) throw new Error('Skill is disabled');
  const file = path.join(cwd, input.script);
  const script = await readRegularFile(file, maxScriptBytes);
  return {
    input,
    cwd,
    file,
    fingerprint: sha256Hex(Buffer.concat([document, Buffer.of(0), script])),
  };
}

async function readRegularFile(file: string, maxBytes: number): Promise<Buffer> {
  const handle = await open(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    const stats = await handle.stat();
    if (stats.isFile() && stats.size <= maxBytes) return await handle.readFile();
    throw new Error(`${path.basename(file)} must be a regular file of at most ${maxBytes} bytes`);
  } finally {
    await handle.close();
  }
}
