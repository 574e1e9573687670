import { randomUUID } from 'node:crypto';
import { mkdir, open, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { assertUnmoved, type JudgedPath, withPinnedPath } from '#platform/system/judged-path.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { restoreReminderTags } from '../reminder.ts';
import { type FileAccess, filePathSchema } from './file-access.ts';
import { type Tool, defineTool } from './tool.ts';

/** Agents may change the same file at once. Each must see the other's change before it checks the file. */
const changes = new KeyedMutex();

export function writeTools(files: FileAccess): Tool[] {
  /** Returns whether the file exists. Throws if it does and the agent does not know what it would replace. */
  const checkExisting = async (target: string): Promise<boolean> => {
    const isThere = (await stat(target).catch(() => undefined)) !== undefined;
    if (isThere) await files.assertKnown(target);
    return isThere;
  };

  // The guards refuse what would fail anyway, so that the user is not asked about it.
  const write = defineTool({
    name: 'Write',
    description:
      'Writes a text file, and its directory if there is none. An existing file is replaced and must ' +
      'have been read before. Prefer Edit for changes.',
    input: z.object({
      file_path: filePathSchema.refine((file) => !/\.(?:docx|xlsx|pptx|pdf)$/i.test(file), {
        error: ({ input }) =>
          `Text under this name would be a damaged file. Create it with the skill "${path.extname(String(input)).slice(1).toLowerCase()}".`,
      }),
      content: z.string(),
    }),
    guard: async ({ file_path: file }) => {
      const guard = await files.guardWriting(file);
      // Elsewhere, the agent may not even learn whether there is such a file.
      if (!guard.blockedPath) await checkExisting(await files.resolve(file));
      return guard;
    },
    run: async ({ file_path: file, content }, call) => {
      const target = await files.resolveGuarded(file, 'write', call);
      const exists = await changes.run(target, async () => {
        const isThere = await checkExisting(target);
        await replaceFile(target, markCsv(file, restoreReminderTags(content)));
        await files.remember(target);
        return isThere;
      });
      return {
        content: `${exists ? 'Replaced' : 'Created'} ${await files.shortenPaths(target)}`,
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
      file_path: filePathSchema,
      old_string: z.string().min(1),
      new_string: z.string(),
      replace_all: z.boolean().optional(),
    }),
    guard: async ({ file_path: file }) => {
      await files.assertKnown(await files.resolve(file));
      return files.guardWriting(file);
    },
    run: async (
      { file_path: file, old_string: before, new_string: after, replace_all: all },
      call,
    ) => {
      if (before === after) throw new Error('old_string and new_string are the same');
      const target = await files.resolveGuarded(file, 'write', call);
      const count = await changes.run(target, async () => {
        await files.assertKnown(target);
        const text = decode(await withPinnedPath(target, (pinned) => readFile(pinned)));
        const changed = replacePassage(
          text,
          restoreReminderTags(before),
          restoreReminderTags(after),
        );
        if (changed.count === 0) throw new Error('old_string does not occur in the file');
        if (changed.count > 1 && !all) {
          throw new Error(
            `old_string occurs ${changed.count} times. Add lines around it, or set replace_all`,
          );
        }
        await replaceFile(target, changed.text);
        await files.remember(target);
        return changed.count;
      });
      return {
        content: `Changed ${count === 1 ? 'one passage' : `${count} passages`} in ${await files.shortenPaths(target)}`,
        detail: { filePath: target, type: 'update' },
      };
    },
  });
  return [write, edit];
}

/** Excel takes a CSV file without a byte order mark for one in the computer's old encoding, and shows "Süd" as "SÃ¼d". */
function markCsv(file: string, content: string): string {
  const isAmbiguous = /\.csv$/i.test(file) && /[^\0-\x7F]/.test(content);
  return isAmbiguous ? content.replace(/^\uFEFF?/, '\uFEFF') : content;
}

/**
 * Replaces every occurrence. The agent reads lines with LF endings whatever the file uses, and some files use both:
 * the other lines keep theirs, and new lines get that of the place.
 */
function replacePassage(
  text: string,
  before: string,
  after: string,
): { text: string; count: number } {
  const lineEnds = text.match(/\r?\n/g) ?? [];
  const passage = before.replaceAll('\r\n', '\n');
  const pieces = text.replaceAll('\r\n', '\n').split(passage);
  let line = 0;
  const restored = pieces.map((piece, index) => {
    const kept = piece.replaceAll('\n', () => lineEnds[line++] ?? '\n');
    if (index === pieces.length - 1) return kept;
    const lineEnd = lineEnds[line] ?? lineEnds.at(-1) ?? '\n';
    line += passage.split('\n').length - 1;
    return kept + after.replaceAll(/(?<!\r)\n/g, lineEnd);
  });
  return { text: restored.join(''), count: pieces.length - 1 };
}

/** Decodes UTF-8 and throws for any other encoding, which would be corrupted when written back. */
function decode(bytes: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new Error('The file is not UTF-8 text. Change it with a program that knows its encoding');
  }
}

/**
 * Replaces the file atomically, so a full disk or crash leaves the old one. A symbolic link is replaced, not
 * followed.
 */
async function replaceFile(target: JudgedPath, content: string): Promise<void> {
  await mkdir(path.dirname(target), { recursive: true });
  const directory = await assertUnmoved(path.dirname(target));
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
    await renameWithRetry(temporary, target);
  } finally {
    await rm(temporary, { force: true });
  }
}
