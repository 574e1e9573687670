import * as z from 'zod';
import { ssoPolicySchema } from './access.ts';

/** The path of the page hosting service below the API's origin. */
export const pagesServicePath = '/api/v1/pages/';

export const pageCategorySchema = z.enum(['static', 'dynamic']);
export type PageCategory = z.infer<typeof pageCategorySchema>;

const text = z.string().optional().catch(undefined);

/** A page as the service describes it. */
export const pageRecordSchema = z.object({
  page_id: text,
  domain: text,
  subdomain: text,
  name: text,
  status: text,
  state: text,
  category: pageCategorySchema.optional().catch(undefined),
  resource_key: text,
  work_session_id: text,
  /** Absent until the page has been deployed. */
  url: text,
  published_at: text,
  sso: ssoPolicySchema.optional().catch(undefined),
});
export type PageRecord = z.infer<typeof pageRecordSchema>;

/** Says what the service can host, and from where its pages can be opened. */
export const hostingSchema = z.object({
  reachableFrom: z.enum(['this-computer', 'internet']),
  dynamicPages: z.boolean(),
});
export type Hosting = z.infer<typeof hostingSchema>;

/** No browser trusts a certificate for a name below "localhost", and its traffic never leaves the computer. */
export const pageUrlSchema = z.string().refine((address) => {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname, username, password } = new URL(address);
  const isLocal = protocol === 'http:' && hostname.endsWith('.localhost');
  return (protocol === 'https:' || isLocal) && !username && !password;
});

export const publicationSchema = z.object({
  domain: z.string().min(1),
  version: z.string().min(1),
  url: pageUrlSchema,
  deploymentId: z.string().min(1),
  reachableFrom: hostingSchema.shape.reachableFrom.optional(),
});
export type Publication = z.infer<typeof publicationSchema>;

export const MAX_PAGE_FILES = 2000;
export const MAX_PAGE_BYTES = 40 * 1024 * 1024;

export const deploymentSchema = z.object({
  name: z.string().min(1),
  entrypoint: z.string().optional(),
  files: z
    .array(z.object({ path: z.string().min(1), base64: z.string() }))
    .min(1)
    .max(MAX_PAGE_FILES),
});

export const certificateChoiceSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('free') }),
  z.object({ type: z.literal('files'), certificatePath: z.string(), privateKeyPath: z.string() }),
]);
export type CertificateChoice = z.infer<typeof certificateChoiceSchema>;
