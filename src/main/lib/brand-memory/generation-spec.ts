import * as z from 'zod';
import { parseFrontmatter } from '#main/lib/extensions/skills/skill-document.ts';
import { compressorDocument, indexDocument, portraitDocument } from './agent-documents.ts';

export const BUNDLED_SPEC_VERSION = 1;

/** The fields of an agent's frontmatter, and its text as the prompt. */
export const bundledAgentDefinitionSchema = z.object({
  name: z.string().min(1),
  description: z.string().optional(),
  maxOutputTokens: z.int().min(256).max(32_768).default(8192),
  prompt: z.string().min(1),
});
export type BrandAgent = z.infer<typeof bundledAgentDefinitionSchema>;

export const generationSpecSchema = z.object({
  specVersion: z.int().min(1),
  agents: z.object({
    index: bundledAgentDefinitionSchema,
    portrait: bundledAgentDefinitionSchema,
    maintenance: bundledAgentDefinitionSchema,
  }),
  /** How long changes of the kits are collected before the memory follows them. */
  autoRefreshWindowMs: z
    .int()
    .min(1000)
    .max(7 * 86_400_000)
    .optional(),
});
export type GenerationSpec = z.infer<typeof generationSpecSchema>;

export interface SpecSource {
  current(): Promise<GenerationSpec>;
}

interface AgentDocuments {
  index: string;
  portrait: string;
  maintenance?: string;
}

/** Returns the instructions of these documents. Throws if one is invalid. */
export function createBundledSpecSource({
  index,
  portrait,
  maintenance = compressorDocument,
}: AgentDocuments): SpecSource {
  let spec: GenerationSpec | undefined;
  return {
    async current() {
      spec ??= generationSpecSchema.parse({
        specVersion: BUNDLED_SPEC_VERSION,
        agents: {
          index: parseAgent(index),
          portrait: parseAgent(portrait),
          maintenance: parseAgent(maintenance),
        },
      });
      return spec;
    },
  };
}

function parseAgent(document: string): unknown {
  const { data, content } = parseFrontmatter(document, { throwOnError: true });
  return { ...data, prompt: content.trim() };
}

/** The document that a product profile may name in place of the built-in instructions. */
const remoteSpecSchema = z.object({
  specVersion: z.int().min(1),
  autoRefreshWindowMs: z.int().optional(),
  agents: z.object({
    index: z.string(),
    portrait: z.string(),
    maintenance: z.string().optional(),
  }),
});

interface SpecSourceOptions {
  /** Returns the address of the remote document, if the profile names one. */
  findUrl: () => string | undefined;
  download: (url: string) => Promise<string>;
  /** Called when the remote document cannot be used. */
  onFailure: (error: unknown) => void;
}

/** Returns the instructions of the profile's document or, without a valid one, the built-in ones. */
export function createSpecSource({ findUrl, download, onFailure }: SpecSourceOptions): SpecSource {
  const bundled = createBundledSpecSource({ index: indexDocument, portrait: portraitDocument });
  let remote: { url: string; spec: GenerationSpec } | undefined;
  return {
    async current() {
      const url = findUrl();
      if (!url) return bundled.current();
      if (remote?.url === url) return remote.spec;
      try {
        const { agents, ...rest } = remoteSpecSchema.parse(JSON.parse(await download(url)));
        const { agents: parsed } = await createBundledSpecSource(agents).current();
        remote = { url, spec: generationSpecSchema.parse({ ...rest, agents: parsed }) };
        return remote.spec;
      } catch (error) {
        onFailure(error);
        return bundled.current();
      }
    },
  };
}
