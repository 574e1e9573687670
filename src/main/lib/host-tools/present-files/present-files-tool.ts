import { stat } from 'node:fs/promises';
import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { listFileNames } from '#shared/files/file-name.ts';
import { ARTIFACT_PUBLICATION_META_KEY } from '#shared/artifacts/publications.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { isRecord } from '#shared/json.ts';
import { type BuiltinTool, defineBuiltinTool } from '../registry/builtin-tool-registry.ts';
import { everybody } from '../registry/tool-declaration.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { textResult } from '../registry/tool-results.ts';
import { readVmTaskFolders } from '../vm/task-folders.ts';
import { translateHostToVm, translateVmToHost } from '../vm/vm-paths.ts';

export interface PresentDeps {
  /** Returns the real path of a file that belongs to the conversation. Throws for any other file. */
  authorize: (file: ConversationFile) => Promise<string>;
  /** Starts a tracking record. The returned function ends it with whether each file was presented. */
  beginTracking?: (call: HostToolCall) => (files: ReadonlyMap<string, boolean>) => void;
}

interface PresentedFile {
  host_path: string;
  /** The file's path where the agent's commands run. */
  vm_path: string;
  /** The path as the agent gave it. */
  original_vm_path: string;
}

export type PresentResult = CallToolResult & {
  structuredContent?: {
    presentedFiles: PresentedFile[];
    rejectedFiles: { path: string; reason: string }[];
  };
};

const fileSchema = z.preprocess(
  // Older conversations call the member "path", and models imitate their history.
  (file) => (isRecord(file) ? { file_path: file.path, ...file } : file),
  z.object({
    file_path: z
      .string()
      .min(1)
      .describe('The whole path, or one relative to the working directory'),
  }),
);
const inputSchema = z.object({ files: z.array(fileSchema).min(1).max(50) });

export type PresentInput = z.infer<typeof inputSchema>;

const reasons: Readonly<Record<string, string>> = {
  FILE_NOT_FOUND: 'There is no such file.',
  FILE_ACCESS_DENIED:
    "It is not in this task's folders. Read it first, under the same path; then it can be shown.",
};

/** Creates the tool that presents files to the user, including files that the agent did not create. */
export function createPresentFilesTool(
  deps: PresentDeps,
  present: (...args: Parameters<typeof handlePresent>) => Promise<CallToolResult> = handlePresent,
): BuiltinTool {
  return defineBuiltinTool({
    name: 'nuvikwork_file_present_files',
    title: 'show',
    icon: 'file',
    subject: ({ files }) => listFileNames(files),
    audience: everybody,
    isForMainAgent: true,
    needsApproval: false,
    description:
      'Shows files to the user as cards that open them. Files that you write are shown anyway: use it for ' +
      'those that you have found and read, and to put the result first when you have written many.',
    input: inputSchema,
    run: (input, call) => present(input, call, deps),
  });
}

/** Presents each file that belongs to the conversation. The result is an error only if none does. */
export async function handlePresent(
  input: PresentInput,
  call: HostToolCall,
  { authorize, beginTracking }: PresentDeps,
): Promise<PresentResult> {
  const endTracking = beginTracking?.(call);
  const files = await Promise.all(
    input.files.map(async ({ file_path: path }) => {
      try {
        return { path, file: await findFile(path, call, authorize) };
      } catch (error) {
        return { path, reason: reasons[errorCode(error) ?? ''] ?? 'It cannot be read.' };
      }
    }),
  );
  const presentedFiles = files.flatMap(({ file }) => file ?? []);
  const rejectedFiles = files.flatMap(({ path, reason }) => (reason ? { path, reason } : []));
  endTracking?.(new Map(files.map(({ path, file }) => [path, file !== undefined])));
  const lines = [
    ...presentedFiles.map((file) => `Shown: ${file.vm_path}`),
    ...rejectedFiles.map(({ path, reason }) => `Not shown: ${path}. ${reason}`),
  ];
  const artifacts = presentedFiles.map((file) => ({ uri: file.host_path }));
  return {
    ...textResult(lines.join('\n')),
    isError: presentedFiles.length === 0,
    structuredContent: { presentedFiles, rejectedFiles },
    _meta: { [ARTIFACT_PUBLICATION_META_KEY]: { version: 1, artifacts } },
  };
}

async function findFile(
  given: string,
  { chatId, subChatId, cwd, visibility }: HostToolCall,
  authorize: PresentDeps['authorize'],
): Promise<PresentedFile> {
  const mounts =
    visibility.executionEnv === 'vm' && readVmTaskFolders(chatId).additionalDirectories;
  const path = (mounts && translateVmToHost(given, cwd, mounts)) || given;
  const file = await authorize({ subChatId, path });
  if (!(await stat(file)).isFile()) throw new CodedError('FILE_NOT_FOUND');
  const vmPath = (mounts && translateHostToVm(file, cwd, mounts)) || file;
  return { host_path: file, vm_path: vmPath, original_vm_path: given };
}
