import * as z from 'zod';
import { AGENT_EXECUTION_MODES_CONFIGURATION } from '../manifest/feature-defaults.ts';
import type { SchemaKit } from './kit.ts';

export const MODEL_EXECUTION_HARNESSES = [
  'dovri-cli',
  'vudivadaz',
  'opencode',
  'codex',
  'zid',
] as const;

const GEMINI_GENERATE_CONTENT_PROTOCOL = 'gemini-generate-content';

export const MODEL_API_PROTOCOLS = [
  'openai',
  'openai_responses',
  'anthropic',
  GEMINI_GENERATE_CONTENT_PROTOCOL,
] as const;

export const MODEL_CATALOG_SOURCES = [
  'server',
  'formal-mock',
  'desktop-compatibility',
  'local-byok',
  'local-inference',
  'remote',
  'memory',
  'last-known-good',
  'legacy-worker-cache',
] as const;

/** Builds the schema of the agent's execution modes and their recommendations for each engine. */
export function buildAgentExecutionModesSchema({ object, options, integer, text }: SchemaKit) {
  const modeId = text.regex(/^[a-z][a-z0-9_-]{0,63}$/);
  const tokens = integer(1, 2_097_152);
  const catalog = z.enum(['full', 'bounded']);

  const definition = object({
    revision: text.trim().min(1).max(64),
    promptStrategy: modeId,
    coreTools: z.array(text.regex(/^[^\s*]{1,128}$/)).max(256),
    toolSchemaMode: z.enum(['full', 'on-demand']).optional(),
    skillCatalog: catalog,
    mcpCatalog: catalog,
    targets: options({ coldStartInputTokens: tokens }).optional(),
    discovery: object({
      maxCandidates: integer(1, 100),
      pageSize: integer(1, 100),
      resultTargetTokens: tokens,
    }).refine(({ pageSize, maxCandidates }) => pageSize <= maxCandidates, {
      path: ['pageSize'],
      error: 'pageSize 不能超过 maxCandidates',
    }),
    results: object({ targetTokens: tokens }),
    budget: object({ safetyMarginTokens: integer(1, 8192) }).optional(),
  });
  const recommendation = object({
    modeId,
    harness: z.enum(MODEL_EXECUTION_HARNESSES).optional(),
    catalogSource: z.enum(MODEL_CATALOG_SOURCES).optional(),
    maxContextWindowTokens: tokens.optional(),
    executionScope: z.enum(['host', 'application']).optional(),
  });

  return options({
    definitions: z
      .record(modeId, definition)
      .refine(
        (definitions) => !(AGENT_EXECUTION_MODES_CONFIGURATION.defaultModeId in definitions),
        'standard 是保留的模式 ID',
      ),
    defaultModeId: modeId,
    recommendations: z.array(recommendation).max(100),
  });
}
