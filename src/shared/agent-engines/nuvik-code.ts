import * as z from 'zod';
import { modelApiFormatSchema } from '../model-api/model-api-format.ts';

/** Names the environment variables that the host sets and the program reads. */
export const NUVIK_VARIABLES = {
  home: 'NUVIK_HOME',
  runtimeDir: 'NUVIK_RUNTIME_DIR',
  settings: 'NUVIK_SYSTEM_SETTINGS_PATH',
  systemDefaults: 'NUVIK_SYSTEM_DEFAULTS_PATH',
  /** Holds the key of the model proxy, which changes too often to be part of the settings. */
  apiKey: 'NUVIK_MODEL_API_KEY',
  systemPromptFile: 'NUVIK_SYSTEM_MD',
  identityFile: 'NUVIK_SYSTEM_IDENTITY_MD',
  identityPrompt: 'NUVIK_IDENTITY_PROMPT',
  appendPromptFile: 'NUVIK_APPEND_PROMPT_FILE',
  /** Is "1" if the system prompt file is the whole prompt. */
  managedPrompt: 'NUVIK_MANAGED_SYSTEM_PROMPT',
  /** A manifest sets this to "managed-full" for a build that takes its whole prompt from the host. */
  promptProjection: 'NUVIK_PROMPT_PROJECTION',
  /** Is "1" in a sandbox whose proxy decides which servers the program reaches. */
  guardedNetwork: 'NUVIK_GUARDED_NETWORK',
} as const;

/**
 * The host's notification that commands wait for the user, so that their time limits stand still. Its parameter
 * `isPaused` is false when the wait is over.
 */
export const PAUSE_TIME_LIMITS_METHOD = '_nuvikwork/time_limits/pause';

export const systemDefaultsSchema = z.object({
  contextWindow: z.number(),
  maxOutputTokens: z.number(),
});

export const settingsSchema = z.object({
  model: z.object({
    ...systemDefaultsSchema.partial().shape,
    id: z.string(),
    baseUrl: z.url(),
    format: modelApiFormatSchema,
    headers: z.record(z.string(), z.string()).optional(),
    readsImages: z.boolean().optional(),
  }),
  generationConfig: z.object({ managedReasoningEffort: z.string().optional() }),
  /** Lists native tools by the program's own names. "*" stands for all of them. */
  excludedTools: z.array(z.string()),
  /** The conversations of a task share a home, so each launch names the sub-agents that are its own. */
  agents: z.array(z.string()),
  /** Lists the installed extensions whose commands this launch offers, with the names that begin those. */
  extensions: z.array(z.object({ name: z.string(), packageName: z.string() })).default([]),
  /** Hold further extensions, whose skills the program offers. It cannot change them. */
  extensionFolders: z.array(z.string()).optional(),
});

export type NuvikSystemDefaults = z.infer<typeof systemDefaultsSchema>;
export type NuvikSettings = z.infer<typeof settingsSchema>;
