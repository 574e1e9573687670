import * as z from 'zod';

/** The path of the services for online shops, below that of the product's API. */
export const ecommerceApiPath = '/api/v1/ecommerce';

/** The market of reference kits, below `ecommerceApiPath`. */
export const referenceKitMarketPath = '/reference-kits';

/** How the service wraps its answers. */
export const marketEnvelopeSchema = z.looseObject({
  code: z.string(),
  msg: z.string().optional(),
  data: z.unknown().optional(),
  request_id: z.string().optional(),
  trace_id: z.string().optional(),
});

export const marketPageSchema = z.object({
  items: z.array(z.unknown()),
  page: z.int().min(1),
  page_size: z.int().min(1),
  total: z.int().min(0),
});

export const marketCategorySchema = z.object({
  code: z.string().min(1),
  name: z.string().min(1),
  name_en: z.string().nullish(),
  name_cn: z.string().nullish(),
});

export const marketKitSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  name_en: z.string().nullish(),
  name_cn: z.string().nullish(),
  description: z.string(),
  /** The addresses of its pictures. */
  covers: z.array(z.string()),
});

const measure = z.union([z.string(), z.number()]).nullish();

export const marketKitDetailSchema = marketKitSchema.extend({
  version: z.string(),
  created_at: z.string(),
  updated_at: z.string(),
  author_name: z.string().nullish(),
  markdown: z.string(),
  resources: z.array(
    z.object({
      url: z.string(),
      file_name: z.string(),
      /** "1" is an image, "2" a video, "3" audio, "5" a document, and "6" anything else. */
      file_type: z.union([z.string(), z.number()]),
      file_size: measure,
      duration: measure,
      cover_url: z.string().nullish(),
    }),
  ),
  recommended_prompt: z.string().nullish(),
  input_suggestions: z.array(z.object({ name: z.string(), description: z.string() })).nullish(),
});

export type MarketCategory = z.infer<typeof marketCategorySchema>;
export type MarketKit = z.infer<typeof marketKitSchema>;
export type MarketKitDetail = z.infer<typeof marketKitDetailSchema>;
