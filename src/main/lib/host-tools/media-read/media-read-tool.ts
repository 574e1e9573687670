import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import { type BuiltinTool, defineBuiltinTool } from '../registry/builtin-tool-registry.ts';
import { everybody } from '../registry/tool-declaration.ts';
import { errorResult, textResult } from '../registry/tool-results.ts';
import type { MediaCall, MediaQuestion } from './media-read-service.ts';

interface Deps {
  isEnabled: (subChatId: string | undefined) => Promise<boolean>;
  read: (question: MediaQuestion, call: MediaCall) => Promise<string>;
}

const inputSchema = z.object({
  files: z
    .array(z.string())
    .min(1)
    .max(20)
    .describe('Absolute paths in the working directory, or HTTPS addresses'),
  prompt: z.string().min(1).max(8000).describe('What to find out, and in which form'),
  max_tokens: z.int().min(1).max(16_384).default(4096),
});

export function buildMediaReadToolDefinitions({ isEnabled, read }: Deps): BuiltinTool[] {
  return [
    defineBuiltinTool({
      name: 'nuvikwork_media_read',
      title: 'readMedia',
      icon: 'scan',
      subject: ({ prompt }) => prompt,
      audience: everybody,
      needsApproval: false,
      description:
        'Extracts text and details from images, audio and video with another model. Pass related files together.',
      input: inputSchema,
      isVisible: ({ subChatId }) => isEnabled(subChatId),
      async run({ max_tokens: maxTokens, ...question }, call) {
        try {
          return textResult(await read({ ...question, maxTokens }, call));
        } catch (error) {
          return errorResult(`Media read failed: ${errorMessage(error)}`);
        }
      },
    }),
  ];
}
