import path from 'node:path';
import * as z from 'zod';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { translate } from '#shared/locale/translate.ts';
import { FALLBACK_EXAMPLE_ID, type SkillExample } from '#shared/skills/skill-records.ts';
import { parseShortYaml } from '#platform/system/short-yaml.ts';

export interface SkillExamples {
  examples: SkillExample[];
  isFallback: boolean;
}

/** Accepts a plain string or one string per language. */
const localisedSchema = z.union([
  z.string(),
  z.object({ en: z.string(), zh: z.string().optional() }).partial(),
]);

const examplesSchema = z.object({
  examples: z
    .array(
      z.object({
        id: z.string(),
        title: localisedSchema.optional(),
        description: localisedSchema.optional(),
        prompt: localisedSchema.optional(),
      }),
    )
    .min(1),
});

/** Returns the skill's example prompts, or one generic example if it has none. */
export async function readSkillExamples(
  directory: string,
  language: string,
  maxExamples = 10,
): Promise<SkillExamples> {
  const read = (text: z.infer<typeof localisedSchema> | undefined): string => {
    if (typeof text !== 'object') return text ?? '';
    return (language.startsWith('zh') ? text.zh : undefined) ?? text.en ?? '';
  };
  try {
    const content = await readBoundedFile(path.join(directory, '.skill-metadata.yaml'));
    const { examples } = examplesSchema.parse(parseShortYaml(content.toString('utf8')));
    return {
      examples: examples.slice(0, maxExamples).map(({ id, title, description, prompt }) => ({
        id,
        title: read(title) || id,
        description: read(description),
        prompt: read(prompt),
      })),
      isFallback: false,
    };
  } catch {
    return createFallbackExamples(language);
  }
}

export function createFallbackExamples(language: string): SkillExamples {
  const example = {
    id: FALLBACK_EXAMPLE_ID,
    title: translate(language, 'skills.examples.fallback.title'),
    description: translate(language, 'skills.examples.fallback.description'),
    prompt: translate(language, 'skills.examples.fallback.prompt'),
  };
  return { examples: [example], isFallback: true };
}
