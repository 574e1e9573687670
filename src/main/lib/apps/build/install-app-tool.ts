import { readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import {
  type BuiltinTool,
  defineBuiltinTool,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { errorResult, textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { readSmallFile } from '#main/lib/system/read-small-file.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { SOURCE_FOLDER_META_KEY } from '#shared/artifacts/publications.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { AppBuildJobs } from './build-jobs.ts';
import { type AppSourceSnapshot, maxSourceBytes } from './source-snapshot.ts';

interface Deps {
  /** Returns the builds of the user's own agent. */
  getJobs: () => AppBuildJobs;
  /** Has the window say what the package may do. The user decides whether to install it. */
  offerPackage: (file: string) => Promise<void>;
}

const inputSchema = z.object({
  folder: z.string().min(1).describe('The folder with manifest.json, in the folder of this task'),
});
const manifestSchema = z.object({
  id: z.string(),
  version: z.string(),
  runtime: z.object({ toolCatalog: z.string().optional() }).optional(),
});
const catalogSchema = z.object({
  contract: z.object({ commands: z.array(z.object({ name: z.string() })) }),
});
/** The application's own operations have a point in their names. */
const calledCommand = /\bnuvikwork\s*\.call\(\s*(['"`])([\w-]+)\1/g;
/** The sandbox of a page shows none of these, and `confirm` answers "no" at once. */
const dialogCall = /(?<![\w$.]|function\s+)(?:window\.)?(alert|confirm|prompt)\(/;

const maxEntries = 200;

/** Creates the tool with which the agent offers the user an application that it has written. */
export function createInstallAppTool({ getJobs, offerPackage }: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: 'nuvikwork_install_app',
    title: 'installApp',
    icon: 'package',
    subject: ({ folder }) => folder,
    audience: ['owner'],
    isForMainAgent: true,
    // It only builds in a sandbox. The installation itself asks the user.
    needsApproval: false,
    description:
      'Packs an application that you have written for the user, checks it, and asks them to install it. The skill create-app says how to write one.',
    input: inputSchema,
    async run(input, call) {
      try {
        const jobs = getJobs();
        const snapshot = await readSources(input.folder, call);
        const { jobId } = await jobs.start(snapshot, 'release');
        const job = await jobs.finish(jobId);
        if (job?.state !== 'succeeded') {
          return errorResult(job?.failure ?? 'The build was interrupted. Try again.');
        }
        await offerPackage(jobs.getArtifactPath(job));
        const text = `${snapshot.appId} ${snapshot.version} is packed without a fault. The window now asks the user whether to install it. Once they have, you have its tools from their next message on.`;
        const sources = path.resolve(call.cwd, input.folder);
        return { ...textResult(text), _meta: { [SOURCE_FOLDER_META_KEY]: sources } };
      } catch (failure) {
        return errorResult(errorMessage(failure));
      }
    },
  });
}

/** Reads the folder as a build takes it, where compiled code has no place of its own yet. */
async function readSources(folder: string, { cwd }: HostToolCall): Promise<AppSourceSnapshot> {
  const root = await realpath(path.resolve(cwd, folder));
  if (!isPathInside(await realpath(cwd), root)) {
    throw new Error('The folder has to lie in the folder of this task');
  }
  const names = await listSources(root);
  const files = await Promise.all(
    names.map(async (name) => {
      const content = await readSmallFile(path.join(root, name), maxSourceBytes);
      if (content === undefined) throw new Error(`${name} is too large, or no longer there`);
      if (content.includes('\uFFFD')) {
        throw new Error(`${name} is not text. Put a picture into the page as a "data:" address`);
      }
      return { path: name.replace(/^dist\//, 'src/'), content };
    }),
  );
  const manifest = files.find((file) => file.path === 'manifest.json');
  if (!manifest) throw new Error('The folder has no manifest.json');
  const { data } = manifestSchema.safeParse(parseJson(manifest.content));
  if (!data) throw new Error('manifest.json is not valid JSON with an "id" and a "version"');
  assertPageCalls(files, data.runtime?.toolCatalog);
  return { appId: data.id, version: data.version, files };
}

/** Finds the calls of a page that would fail only once the user clicks. */
function assertPageCalls(files: AppSourceSnapshot['files'], catalogName?: string): void {
  const pages = files.filter((file) => file.path.startsWith('ui/'));
  for (const { path: page, content } of pages) {
    const dialog = dialogCall.exec(content)?.[1];
    if (!dialog || new RegExp(String.raw`(?:function|const)\s+${dialog}\b`).test(content)) continue;
    throw new Error(`${page} calls ${dialog}(), which shows nothing here. Ask in the page itself`);
  }
  const catalog = files.find((file) => file.path === catalogName);
  const { data } = catalogSchema.safeParse(parseJson(catalog?.content ?? ''));
  // The build says what is wrong with the catalog.
  if (!data) return;
  const declared = data.contract.commands.map(({ name }) => name);
  for (const { path: page, content } of pages) {
    for (const [, , name = ''] of content.matchAll(calledCommand)) {
      if (declared.includes(name)) continue;
      throw new Error(`${page} calls "${name}", which is no command in ${catalogName}`);
    }
  }
}

/** Lists the visible files. The folder may also be one with many thousand others. */
async function listSources(root: string): Promise<string[]> {
  const names: string[] = [];
  const folders = [''];
  for (const folder of folders) {
    const entries = await readdir(path.join(root, folder), { withFileTypes: true });
    for (const entry of entries) {
      if (entry.name.startsWith('.') || entry.name === 'node_modules') continue;
      if (entry.isDirectory()) folders.push(`${folder}${entry.name}/`);
      else if (entry.isFile()) names.push(folder + entry.name);
    }
    if (names.length + folders.length > maxEntries) {
      throw new Error(`The folder has more than ${maxEntries} files and folders`);
    }
  }
  return names;
}
