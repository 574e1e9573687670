import * as z from 'zod';

/** Takes the namespace in the query parameter "namespace". It needs no sign-in. */
export const dynamicTextsPath = '/texts/v1/published';

const table = z.record(z.string(), z.string()).optional();

/** The texts of one namespace, by language and key. */
export const textTablesSchema = z.object({ zh: table, en: table });
export type TextTables = z.infer<typeof textTablesSchema>;

export const publishedTextsSchema = z.object({
  version: z.union([z.string(), z.number()]),
  data: textTablesSchema,
});
