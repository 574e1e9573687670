import { randomUUID } from 'node:crypto';
import { mkdir, open, readFile, rename, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { FileAccess } from './file-access.ts';
import { withPinnedPath } from './pinned-path.ts';
import { type Tool, ToolError, defineTool } from './tool.ts';

export function writeTools(files: FileAccess): Tool[] {
  const write = defineTool({
    name: 'Write',
    description:
      'Writes a text file, and its directory if there is none. An existing file is replaced and must ' +
      'have been read before. Prefer Edit for changes.',
    input: z.object({ file_path: z.string().min(1), content: z.string() }),
    guard: ({ file_path: file }) => files.guardWriting(file),
    run: async ({ file_path: file, content }, call) => {
      const target = await files.resolveGuarded(file, 'write', call);
      const exists = (await stat(target).catch(() => undefined)) !== undefined;
      if (exists) await files.assertKnown(target);
      await replaceFile(target, content);
      await files.remember(target);
      return {
        content: `${exists ? 'Replaced' : 'Created'} ${target}`,
        detail: { filePath: target, type: exists ? 'update' : 'create' },
      };
    },
  });

  const edit = defineTool({
    name: 'Edit',
    description:
      'Replaces a passage of a text file that has been read before. old_string must be the exact text, ' +
      'without line numbers, and occur once; otherwise add lines around it or set replace_all.',
    input: z.object({
      file_path: z.string().min(1),
      old_string: z.string().min(1),
      new_string: z.string(),
      replace_all: z.boolean().optional(),
    }),
    guard: ({ file_path: file }) => files.guardWriting(file),
    run: async (
      { file_path: file, old_string: before, new_string: after, replace_all: all },
      call,
    ) => {
      if (before === after) throw new ToolError('old_string and new_string are the same');
      const target = await files.resolveGuarded(file, 'write', call);
      await files.assertKnown(target);
      const text = decode(await withPinnedPath(target, (pinned) => readFile(pinned)));
      // The agent reads lines with LF endings, whatever the file uses.
      const fit = (passage: string): string =>
        text.includes('\r\n') ? passage.replaceAll(/\r?\n/g, '\r\n') : passage;
      const pieces = text.split(fit(before));
      const count = pieces.length - 1;
      if (count === 0) throw new ToolError('old_string does not occur in the file');
      if (count > 1 && !all) {
        throw new ToolError(
          `old_string occurs ${count} times. Add lines around it, or set replace_all`,
        );
      }
      await replaceFile(target, pieces.join(fit(after)));
      await files.remember(target);
      return {
        content: `Changed ${count === 1 ? 'one passage' : `${count} passages`} in ${target}`,
        detail: { filePath: target, type: 'update' },
      };
    },
  });
  return [write, edit];
}

/** Decodes UTF-8 and throws for any other encoding, which would be corrupted when written back. */
function decode(bytes: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new ToolError(
      'The file is not UTF-8 text. Change it with a program that knows its encoding',
    );
  }
}

/**
 * Replaces the file atomically, so a full disk or crash leaves the old one. A symbolic link is replaced, not
 * followed.
 */
async function replaceFile(target: string, content: string): Promise<void> {
  const directory = path.dirname(target);
  await mkdir(directory, { recursive: true });
  await withPinnedPath(directory, (pinned) => replaceEntry(pinned, path.basename(target), content));
}

async function replaceEntry(directory: string, name: string, content: string): Promise<void> {
  const target = path.join(directory, name);
  const temporary = path.join(directory, `.${randomUUID()}.tmp`);
  try {
    const mode = (await stat(target).catch(() => undefined))?.mode;
    const handle = await open(temporary, 'wx');
    try {
      await handle.writeFile(content);
      if (mode !== undefined) await handle.chmod(mode);
    } finally {
      await handle.close();
    }
    await rename(temporary, target);
  } finally {
    await rm(temporary, { force: true });
  }
}
