import * as z from 'zod';
import { defineModuleAdapter } from './held-value.ts';

const moduleSchema = z.object({ groups: z.array(z.object({ words: z.array(z.string().trim()) })) });

/** Holds the words that a submitted message must not contain. */
export const sensitiveWordsClientConfigAdapter = defineModuleAdapter<{ words: readonly string[] }>({
  moduleKey: 'sensitive-words',
  empty: { words: [] },
  prepare(module) {
    const { data } = moduleSchema.safeParse(module);
    if (!data) return { ok: false, reason: 'sensitive-words schema is invalid' };
    const words = new Set(data.groups.flatMap((group) => group.words).filter(Boolean));
    return { ok: true, value: { words: [...words] } };
  },
});
