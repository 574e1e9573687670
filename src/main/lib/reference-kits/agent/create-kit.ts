import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { referenceKitLabelSchemas } from '#shared/reference-kits/records.ts';
import type { AuthorizedAsset } from '../editing/asset-sources.ts';
import { inputSuggestionSchema } from '../editing/edit-document.ts';
import type { KitEnvironment } from '../editing/edit-sessions.ts';
import { ReferenceKitCreateError } from '../editing/errors.ts';
import { publishPersonal } from '../editing/publish-personal.ts';
import type { ReferenceKitRepository } from '../types.ts';

export const createKitSchema = z.object({
  name_display: referenceKitLabelSchemas.nameDisplay,
  description: referenceKitLabelSchemas.description,
  version: z.string().default('1.0.0'),
  markdown: z.string(),
  assets: z.array(z.string().min(1)).max(200).default([]),
  covers: z.array(z.string().min(1)).max(20).default([]),
  recommended_prompt: z.string().max(20_000).optional(),
  input_suggestions: z.array(inputSuggestionSchema).max(50).default([]),
});

export type CreateKitInput = z.infer<typeof createKitSchema>;

interface Context {
  subChatId: string | undefined;
  authorizeAssets: (
    paths: readonly string[],
    environment: KitEnvironment | undefined,
  ) => Promise<AuthorizedAsset[]>;
}

/** Creates a kit from files that the user has selected or the agent has made. */
export async function createKit(
  input: CreateKitInput,
  { subChatId, authorizeAssets }: Context,
  getRepository: () => ReferenceKitRepository,
  environment: KitEnvironment | undefined,
  assertActive: () => void,
): Promise<CallToolResult> {
  const requested = [...new Set(input.assets)];
  const assets = await authorizeAssets(requested, environment);
  assertActive();
  const covers = [...new Set(input.covers)].map((cover) => {
    const asset = assets[requested.indexOf(cover)];
    if (asset) return asset;
    const message = `The cover ${JSON.stringify(cover)} is not among the assets.`;
    throw new ReferenceKitCreateError('invalid_input', message);
  });
  const published = await publishPersonal(getRepository(), input, {
    assets,
    covers,
    sourceSessionId: subChatId,
    assertActive,
  });
  const structuredContent = { action: 'create', revision: 1, ...published };
  return {
    structuredContent,
    content: [{ type: 'text', text: JSON.stringify(structuredContent) }],
  };
}
