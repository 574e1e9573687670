import { stat } from 'node:fs/promises';
import * as z from 'zod';
import type { BuiltinTool } from '../registry/builtin-tool-registry.ts';
import { ARTIFACT_PUBLICATION_META_KEY } from '#shared/artifacts/publications.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';

interface Deps {
  /** Returns the real path of a file that belongs to the conversation. Throws for any other file. */
  authorize: (file: ConversationFile) => Promise<string>;
}

const inputSchema = z.object({
  files: z
    .array(z.object({ path: z.string().min(1).describe('Absolute path') }))
    .min(1)
    .max(50),
});

/** Creates the tool that presents files to the user, including files that the agent did not create. */
export function createPresentFilesTool({ authorize }: Deps): BuiltinTool {
  return {
    name: 'nuvikwork_file_present_files',
    description:
      'Shows files to the user as cards that open them. Files that you write are shown anyway: use it for ' +
      'those that you have found, and to put the result first when you have written many.',
    inputSchema: z.toJSONSchema(inputSchema) as BuiltinTool['inputSchema'],
    annotations: { readOnlyHint: true },
    async run(input, { subChatId }) {
      const parsed = inputSchema.safeParse(input);
      if (!parsed.success) return answer(z.prettifyError(parsed.error), true);
      const presented: string[] = [];
      const rejected: { path: string; reason: string }[] = [];
      for (const { path } of parsed.data.files) {
        try {
          presented.push(await findFile(await authorize({ subChatId, path })));
        } catch (error) {
          rejected.push({ path, reason: reasons[errorCode(error) ?? ''] ?? 'It cannot be read.' });
        }
      }
      const artifacts = presented.map((uri) => ({ uri }));
      return {
        ...answer(
          [
            ...presented.map((path) => `Shown: ${path}`),
            ...rejected.map(({ path, reason }) => `Not shown: ${path}. ${reason}`),
          ].join('\n'),
          presented.length === 0,
        ),
        structuredContent: {
          presentedFiles: presented.map((path) => ({ host_path: path })),
          rejectedFiles: rejected,
        },
        _meta: { [ARTIFACT_PUBLICATION_META_KEY]: { version: 1, artifacts } },
      };
    },
  };
}

const reasons: Readonly<Record<string, string>> = {
  FILE_NOT_FOUND: 'There is no such file.',
  FILE_ACCESS_DENIED: "It is not in this task's folders.",
};

async function findFile(path: string): Promise<string> {
  if ((await stat(path)).isFile()) return path;
  throw new CodedError('FILE_NOT_FOUND');
}

function answer(text: string, isError: boolean) {
  return { content: [{ type: 'text' as const, text }], isError };
}
