import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord } from '#shared/json.ts';
import { type ProfileRuntime, runtimeOverrideSchema } from '#shared/profile/runtime-schema.ts';

const log = createCategoryLogger('ProfileOverride');

const envelopeSchema = z.object({
  version: z.int().positive(),
  edition: z.string(),
  override: runtimeOverrideSchema,
});

/** A profile override with the server's version of it. */
export type OverrideEnvelope = z.infer<typeof envelopeSchema>;

export type ParsedOverride<Value> =
  | { success: true; value: Value | undefined }
  | { success: false; issues: z.core.$ZodIssue[] };

const maxSummarizedIssues = 5;

export function parseRemoteOverrideEnvelope(body: unknown): OverrideEnvelope | undefined {
  return envelopeSchema.safeParse(body).data;
}

/** Returns the first issues as one line, for the log. It names fields but never their values. */
export function summarizeValidationIssues(
  issues: readonly z.core.$ZodIssue[],
  mapPath = (path: PropertyKey[]): PropertyKey[] => path,
): string {
  return issues
    .slice(0, maxSummarizedIssues)
    .map(({ path, message }) => `${mapPath(path).map(String).join('.')}: ${message}`)
    .join('; ');
}

/** Parses the `policy` record of one runtime module. The paths of the issues start inside that record. */
export function parseModulePolicy<Module extends keyof ProfileRuntime>(
  module: Module,
  policy: unknown,
): ParsedOverride<ProfileRuntime[Module]> {
  if (policy === undefined) return { success: true, value: undefined };
  const { data, error } = runtimeOverrideSchema.safeParse({ [module]: { policy } });
  if (data) return { success: true, value: data[module] };
  return {
    success: false,
    issues: error.issues.map((issue) => ({ ...issue, path: issue.path.slice(2) })),
  };
}

export function parseMediaGenerationProfileOverride(raw: unknown) {
  return parseModulePolicy('mediaGeneration', raw);
}

/** Returns the sidebar entries of the navigation module, without the invalid ones. */
export function parseNavigationOverride(raw: unknown): ProfileRuntime {
  return withValidItems(raw, (items) => ({ sidebar: { navigation: { items } } }));
}

/** Returns the user menu of the personalisation module, without its invalid items. */
export function parsePersonalizationOverride(raw: unknown): ProfileRuntime {
  return withValidItems(isRecord(raw) && raw.userMenu, (items) => ({ userMenu: { items } }));
}

function withValidItems(list: unknown, toOverride: (items: unknown[]) => object): ProfileRuntime {
  const items: unknown[] = isRecord(list) && Array.isArray(list.items) ? list.items : [];
  const valid = items.filter((item) => {
    const { error } = runtimeOverrideSchema.safeParse(toOverride([item]));
    if (error)
      log.warn('Failed to parse a menu entry', { issues: summarizeValidationIssues(error.issues) });
    return !error;
  });
  return valid.length > 0 ? runtimeOverrideSchema.parse(toOverride(valid)) : {};
}
