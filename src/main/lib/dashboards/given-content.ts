import { realpath, unlink } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { readContainedFile } from '#main/lib/system/contained-files.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  type DashboardBlock,
  dashboardBlockSchema,
  type DashboardContent,
  givenContentSchema,
} from '#shared/dashboards/content.ts';

const log = createCategoryLogger('Dashboards');

const maxContentBytes = 20 * 1024 * 1024;
const maxScriptBytes = 200_000;
/** The agent may not delete files by itself, least of all during a refresh that nobody watches. */
export const temporaryFile = 'dashboard-content.json';
const scriptName = 'dashboard-refresh';

/** What an agent gives to make or change a dashboard, as content or as files of its task's folder. */
interface Given {
  operation: string;
  content?: Omit<DashboardContent, 'script'>;
  block?: DashboardBlock;
  file?: string;
  script?: string;
  position?: number;
  recipe?: string;
}

/**
 * Returns the whole content to publish. Throws what the agent can mend. A script is kept only with the content that it has
 * made, because the next refresh would undo everything else.
 */
export async function readGivenContent(
  given: Given,
  cwd: string,
  previous: DashboardContent | undefined,
): Promise<DashboardContent> {
  const script = given.script ? await readScript(cwd, given.script) : undefined;
  if (given.operation !== 'addBlock' && given.operation !== 'replaceBlock') {
    const content = given.content ?? (await readFile(givenContentSchema, cwd, given.file));
    return { recipe: previous?.recipe, ...content, script };
  }
  const block = given.block ?? (await readFile(dashboardBlockSchema, cwd, given.file));
  const content = previous!;
  const recipe = [content.recipe, given.recipe].filter(Boolean).join('\n');
  const isNew = given.operation === 'addBlock';
  const index = (given.position ?? content.blocks.length + Number(isNew)) - 1;
  if (index > content.blocks.length - Number(!isNew)) {
    throw new TypeError(`There are only ${content.blocks.length} blocks`);
  }
  const blocks = content.blocks.toSpliced(index, isNew ? 0 : 1, block);
  return { ...content, recipe, blocks, script };
}

/** Returns whether refreshes would follow other instructions than before. Without a script, they follow the recipe. */
export function changesRefresh(previous: DashboardContent, next: DashboardContent): boolean {
  const isSameScript = !next.script || next.script.text === previous.script?.text;
  return !isSameScript || (next.recipe ?? '') !== (previous.recipe ?? '');
}

/** Tells the agent how to refresh a dashboard: with the script that has made it, if there is one, or by its recipe. */
export async function prepareRefresh(
  { recipe, script, blocks }: DashboardContent,
  folder: string | null,
  { cwd }: { cwd: string },
) {
  const shape = blocks.map((block) => ('title' in block && block.title) || block.type);
  const update = (name: string) =>
    `call "update" with "file": "${temporaryFile}" and "script": ${name}`;
  if (!script || (folder !== null && folder !== cwd)) {
    const next = `Make the content from the data as it is now, as "recipe" says, with the same blocks in the same order. Then ${update('the script that has made it')}`;
    return { next, recipe, blocks: shape, ...(script && { earlierScript: script.text }) };
  }
  const file = `${scriptName}${path.extname(script.name)}`;
  // A sandboxed agent could have put a link there, through which this would write into any file of the user.
  await writeFileAtomic(path.join(cwd, file), script.text);
  const program = path.extname(script.name) === '.py' ? 'python3' : 'node';
  const next = `Run \`${program} ${file}\` in the task's folder, and ${update(`"${file}"`)}. Only if the script fails or the data has changed its form, mend it as "recipe" says`;
  return { next, recipe, blocks: shape };
}

async function readScript(cwd: string, file: string) {
  const bytes = await readMember(cwd, file, maxScriptBytes);
  return { name: path.basename(file), text: new TextDecoder().decode(bytes) };
}

async function readFile<Value>(
  schema: z.ZodType<Value>,
  cwd: string,
  file: string | undefined,
): Promise<Value> {
  if (!file) throw new TypeError('Give the dashboard’s data as "content" or "file"');
  const parsed = schema.safeParse(parseFile(file, await readMember(cwd, file, maxContentBytes)));
  if (parsed.success) return parsed.data;
  throw new TypeError(`${file}: ${cutText(z.prettifyError(parsed.error), 2000)}`);
}

async function readMember(cwd: string, file: string, maxBytes: number): Promise<Uint8Array> {
  const member = path.relative(cwd, path.resolve(cwd, file)).split(path.sep).join('/');
  // The user may have chosen a link to a folder.
  return readContainedFile(await realpath(cwd), member, maxBytes);
}

/** Removes what only served to publish a dashboard. Other files of the agent stay. */
export async function removeTemporaryFiles(
  cwd: string,
  { file = '', script = '' }: Pick<Given, 'file' | 'script'>,
): Promise<void> {
  const isTemporary = (name: string): boolean =>
    path.basename(name) === temporaryFile || path.parse(name).name === scriptName;
  for (const name of [file, script].filter(isTemporary)) {
    await unlink(path.resolve(cwd, name)).catch((error: unknown) => {
      log.warn('Failed to remove a file that has served to publish a dashboard', { error });
    });
  }
}

function parseFile(file: string, bytes: Uint8Array): unknown {
  try {
    // Skips the byte order mark that some programs write.
    return JSON.parse(new TextDecoder().decode(bytes));
  } catch (error) {
    // Scripts write missing numbers so, and JSON has no word for them.
    const hint = 'Write missing numbers as null, not as NaN';
    throw new TypeError(`${file}: ${errorMessage(error)}. ${hint}`, { cause: error });
  }
}
