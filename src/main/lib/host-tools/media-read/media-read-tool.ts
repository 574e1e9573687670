import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import type { BuiltinTool } from '../registry/builtin-tool-registry.ts';
import { everybody } from '../registry/tool-declaration.ts';
import {
  errorResult,
  parseArguments,
  textResult,
  toInputSchema,
} from '../registry/tool-results.ts';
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
    .describe('Absolute workspace file paths or HTTPS image/video URLs.'),
  prompt: z
    .string()
    .min(1)
    .max(8000)
    .describe('Specific extraction or description request, including the desired output shape.'),
  max_tokens: z.int().min(1).max(16_384).default(4096).describe('Maximum response tokens.'),
});

export function buildMediaReadToolDefinitions({ isEnabled, read }: Deps): BuiltinTool[] {
  return [
    {
      name: 'nuvikwork_media_read',
      title: 'readMedia',
      icon: 'scan',
      subject: ({ prompt }) => prompt,
      audience: everybody,
      needsApproval: false,
      description:
        'Extract objective text and detail from images, audio, or video with a managed multimodal model. Batch related files in one call. Local files must be absolute and inside the current workspace; HTTPS image and video URLs are also supported.',
      inputSchema: toInputSchema(inputSchema),
      isVisible: ({ subChatId }) => isEnabled(subChatId),
      async run(input, call) {
        try {
          const { max_tokens: maxTokens, ...question } = parseArguments(inputSchema, input);
          return textResult(await read({ ...question, maxTokens }, call));
        } catch (error) {
          return errorResult(`Media read failed: ${errorMessage(error)}`);
        }
      },
    },
  ];
}
