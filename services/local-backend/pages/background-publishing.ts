import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { createMcpHandler, McpServer } from '@modelcontextprotocol/server';
import * as z from 'zod';
import {
  type JudgedPath,
  openJudgedPath,
  resolveJudgedPath,
} from '#platform/system/judged-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorMessage } from '#shared/errors.ts';
import { PUBLISH_PAGE_TOOL, type PublishRequest } from '#shared/pages/publish-request.ts';
import { MAX_PAGE_BYTES, MAX_PAGE_FILES } from '#shared/pages/records.ts';
import { listFiles } from '../task-runner/task-files.ts';

export interface PageUpload extends Pick<PublishRequest, 'name' | 'access'> {
  files: { path: string; base64: string }[];
}

interface Options {
  /** Holds the files of the task. Its agent may change them at any time. */
  workFolder: string;
  /** Throws, with a reason for the agent, unless the user agrees. */
  confirm: (request: PublishRequest) => Promise<void>;
  /** Returns the page's address. */
  publish: (page: PageUpload) => Promise<string>;
}

const entrypoint = 'index.html';

/** Answers a request of a background task to the connector with which it publishes its page. */
export function answerPublishingRequest(request: Request, options: Options): Promise<Response> {
  const server = new McpServer({ name: 'pages', version: '1' });
  server.registerTool(
    PUBLISH_PAGE_TOOL,
    {
      description: `Publishes a web page from your working folder, or updates the one that this task has published. The user is asked first.
Only static files are served. Call this only if the user wants a page published.`,
      inputSchema: z.object({
        name: z.string().trim().min(1).max(100).describe('The title of the page, for the user'),
        path: z
          .string()
          .min(1)
          .describe(`An HTML file, or a folder with "${entrypoint}" and all that it needs`),
        access: z
          .enum(['only_me', 'anyone'])
          .default('only_me')
          .describe('Who may open it. Take "anyone" only if the user has asked for it'),
      }),
    },
    async ({ path: source, ...page }) => {
      try {
        // What is published is what the user has been asked about.
        const files = await readPage(options.workFolder, source);
        await options.confirm({ ...page, files: files.map((file) => file.path) });
        const url = await options.publish({ ...page, files });
        return toResult({ status: 'published', url });
      } catch (error) {
        return { ...toResult({ error: errorMessage(error) }), isError: true };
      }
    },
  );
  return createMcpHandler(() => server).fetch(request);
}

function toResult(value: object) {
  return { content: [{ type: 'text' as const, text: JSON.stringify(value) }] };
}

/** Reads a page. Throws if it has no first page or is too large. Links and hidden files are left out. */
async function readPage(workFolder: string, source: string): Promise<PageUpload['files']> {
  const root = await resolveJudgedPath(workFolder);
  // The agent may name the path as it sees it, below "/workspace/<task>/work".
  const relative = source.replace(/^\/workspace\/[^/]+\/work(?=\/|$)/, '.');
  const target = await resolveJudgedPath(path.resolve(root, relative)).catch(() => undefined);
  // The same words in both cases, so that they do not tell what exists elsewhere.
  if (target === undefined || !isPathInside(root, target))
    throw new Error('The page must lie in your working folder');
  const isFolder = (await lstat(target)).isDirectory();
  const names = isFolder ? await listFiles(target, '') : [''];
  if (isFolder && !names.includes(entrypoint)) throw new Error(`The folder has no "${entrypoint}"`);
  if (names.length > MAX_PAGE_FILES) throw new Error('The page has too many files');
  const files: PageUpload['files'] = [];
  let room = MAX_PAGE_BYTES;
  for (const name of names) {
    const content = await readPageFile(path.join(target, name) as JudgedPath, room);
    room -= content.length;
    files.push({ path: name || entrypoint, base64: content.toString('base64') });
  }
  return files;
}

/** Reads what a file holds now, although the agent may be writing to it. */
async function readPageFile(file: JudgedPath, maxBytes: number): Promise<Buffer> {
  const handle = await openJudgedPath(file);
  try {
    const stats = await handle.stat();
    if (!stats.isFile()) throw new Error('The page must be a file or a folder');
    if (stats.size > maxBytes) throw new Error('The page is too large');
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(stats.size), 0, stats.size, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}
