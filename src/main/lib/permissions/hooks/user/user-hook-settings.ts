import { readFile } from 'node:fs/promises';
import * as z from 'zod';
import { isValidHookMatcher } from '#platform/agent-sdk/hooks.ts';
import { errorCode, errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const commandHookSchema = z.object({
  type: z.literal('command').default('command'),
  command: z.string().min(1),
  shell: z.enum(['bash', 'powershell']).optional(),
  /** In seconds. */
  timeout: z.number().positive().max(3600).default(60),
});

const eventSchema = z.enum([
  'SessionStart',
  'UserPromptSubmit',
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
  'Stop',
  'SessionEnd',
]);

// Strict, because a misspelt key would silently switch a guard off.
const settingsSchema = z.strictObject({
  hooks: z
    .partialRecord(
      eventSchema,
      z.array(
        z.strictObject({
          matcher: z.string().refine(isValidHookMatcher).optional(),
          hooks: z.array(commandHookSchema),
        }),
      ),
    )
    .default({}),
});

export type UserHookEvent = z.infer<typeof eventSchema>;
export type CommandHook = z.infer<typeof commandHookSchema>;
export type UserHooksConfiguration = z.infer<typeof settingsSchema> & { readFailed?: true };

/** Reads the user's hooks. A missing file gives none, and an unusable one gives none with `readFailed`. */
async function loadUserHooksConfiguration(
  file: string,
  log: CategoryLogger,
): Promise<UserHooksConfiguration> {
  try {
    const text = (await readFile(file, 'utf8')).replace(/^\uFEFF/, '');
    const { parse } = await import('jsonc-parser');
    const errors: Parameters<typeof parse>[1] = [];
    const value: unknown = parse(text, errors, { allowTrailingComma: true });
    if (errors.length > 0) throw new SyntaxError('Invalid user hook settings JSON');
    return settingsSchema.parse(value);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return { hooks: {} };
    log.warn('User hook settings could not be loaded', { errorName: errorName(error) });
    return { hooks: {}, readFailed: true };
  }
}

/** Keeps the last good content of the user's hook file, so that a typing mistake does not remove their guards. */
export class UserHookSettings {
  readonly #deps: { getFile: () => string; log: CategoryLogger };
  readonly #byFile = new Map<string, UserHooksConfiguration>();

  constructor(deps: { getFile: () => string; log: CategoryLogger }) {
    this.#deps = deps;
  }

  get file(): string {
    return this.#deps.getFile();
  }

  get current(): UserHooksConfiguration {
    return this.#byFile.get(this.file) ?? { hooks: {} };
  }

  async reload(): Promise<UserHooksConfiguration> {
    const { file } = this;
    const loaded = await loadUserHooksConfiguration(file, this.#deps.log);
    const configuration = loaded.readFailed
      ? { ...loaded, hooks: this.#byFile.get(file)?.hooks ?? {} }
      : loaded;
    this.#byFile.set(file, configuration);
    return configuration;
  }
}
