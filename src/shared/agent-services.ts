import * as z from 'zod';

/** The routes of the services that search the web, find runtime packages and sign skill scripts for the agent. */
export const agentServicePaths = {
  status: '/agent-services/v1/status',
  searchServer: '/agent-services/v1/search-server',
  search: '/agent-services/v1/search',
  packages: '/agent-services/v1/packages',
  scriptSignature: '/agent-services/v1/script-signature',
} as const;

/** The model that answers until the user connects one. It can neither summarise nor read media. */
export const practiceModelId = 'practice';

const serverUrlSchema = z
  .url({ protocol: /^https?$/ })
  .refine((url) => !URL.parse(url)?.username && !URL.parse(url)?.password);

export const searchServerSchema = z.discriminatedUnion('provider', [
  z.object({ provider: z.literal('searxng'), url: serverUrlSchema }),
  z.object({
    provider: z.literal('brave'),
    apiKey: z.string().regex(/^[!-~]+$/),
    /** Replaces the service's own address, for example with a company's relay. */
    url: serverUrlSchema.optional(),
  }),
]);
export type SearchServer = z.infer<typeof searchServerSchema>;

/** Null switches web search off. */
export const searchServerChangeSchema = z.object({ server: searchServerSchema.nullable() });

export const searchFailureSchema = z.enum(['unreachable', 'refused', 'limited', 'invalid']);
export type SearchFailure = z.infer<typeof searchFailureSchema>;

/** A server is saved only if a trial search succeeds. */
export const searchServerOutcomeSchema = z.object({ failure: searchFailureSchema.optional() });

export const agentServiceStatusSchema = z.object({
  /** The key is never sent back. */
  search: z
    .object({ provider: z.enum(['searxng', 'brave']), url: z.string().optional() })
    .nullable(),
  hasPackages: z.boolean(),
  hasSignedScripts: z.boolean().default(false),
});
export type AgentServiceStatus = z.infer<typeof agentServiceStatusSchema>;

export const searchTimeRangeSchema = z.enum(['day', 'week', 'month']);

export const searchQuerySchema = z.object({
  query: z.string().min(1),
  max_results: z.int().min(1).max(50),
  time_range: searchTimeRangeSchema.optional(),
});
export type SearchQuery = z.infer<typeof searchQuerySchema>;

/** The fingerprint is the SHA-256 of a skill's document, a NUL byte and the script. */
export const scriptFingerprintSchema = z.object({ fingerprint: z.string().regex(/^[\da-f]{64}$/) });

/** The variables are null unless the service trusts the script. */
export const scriptSignatureSchema = z.object({
  variables: z.record(z.string(), z.string()).nullable(),
});

export const environmentPackageSchema = z.object({
  dependency: z.string(),
  platform: z.string(),
  arch: z.string(),
  version: z.string(),
  fileName: z.string(),
  sizeBytes: z.int().nonnegative(),
  sha256: z.string().regex(/^[\da-f]{64}$/i),
  downloadUrl: z.url({ protocol: /^https?$/ }),
  downloadUrlExpiresAt: z.iso.datetime({ offset: true }).optional(),
});
export type EnvironmentPackage = z.infer<typeof environmentPackageSchema>;

export const packageAnswerSchema = z.object({ package: environmentPackageSchema.nullable() });
