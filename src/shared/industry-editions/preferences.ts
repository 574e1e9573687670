import * as z from 'zod/mini';
import { identifierSchema, STANDARD_INDUSTRY_CODE } from './records.ts';

export const ECOMMERCE_USER_TAG_GROUP = 'ecommerce_user';
export const ECOMMERCE_INTRO_PREFERENCE_KEY = 'ecommerce_intro';

const storedPreferencesSchema = z.object({
  mode: z.nullish(
    z.object({
      preferred: z.nullish(z.string()),
      roles: z.nullish(z.record(z.string(), z.array(z.string()))),
    }),
  ),
  [ECOMMERCE_INTRO_PREFERENCE_KEY]: z.nullish(z.object({ shown: z.nullish(z.boolean()) })),
});

const userProfileSchema = z.object({
  mode: z.object({ effective: z.string().check(z.minLength(1)) }),
  tags: z.nullish(z.record(z.string(), z.unknown())),
  preferences: z.nullish(storedPreferencesSchema),
});

const roleListSchema = z.array(identifierSchema).check(
  z.minLength(1),
  z.refine((ids) => new Set(ids).size === ids.length, 'A role is listed twice'),
);

const patchInputSchema = z.strictObject({
  preferredIndustryCode: z.optional(z.string()),
  identityTypeIdsByIndustry: z.optional(z.record(z.string(), z.array(z.string()))),
  ecommerceIntroShown: z.optional(z.boolean()),
});

export type PreferenceChange = z.infer<typeof patchInputSchema>;

export interface IndustryEditionPreferences extends PreferenceChange {
  defaultIndustryCode: string;
  /** The last role of each list is the one that was saved last. */
  identityTypeIdsByIndustry: Record<string, string[]>;
  ecommerceUserSegment?: 'confirmed' | 'potential';
}

/** Reads the preferences from the account's user profile. Throws if that is malformed. */
export function decodeIndustryEditionPreferences(profile: unknown): IndustryEditionPreferences {
  const { mode, tags, preferences } = userProfileSchema.parse(profile);
  const segment = tags?.[ECOMMERCE_USER_TAG_GROUP];
  const preferred = preferences?.mode?.preferred;
  const shown = preferences?.[ECOMMERCE_INTRO_PREFERENCE_KEY]?.shown;
  return {
    defaultIndustryCode: mode.effective,
    identityTypeIdsByIndustry: preferences?.mode?.roles ?? {},
    ...(preferred && { preferredIndustryCode: preferred }),
    ...((segment === 'confirmed' || segment === 'potential') && { ecommerceUserSegment: segment }),
    ...(typeof shown === 'boolean' && { ecommerceIntroShown: shown }),
  };
}

/** Reads the preferences from a mode context. Returns undefined if there is none or it is malformed. */
export function readContextPreferences(
  context: object | null,
  effective: string | null,
): IndustryEditionPreferences | undefined {
  const profile = { ...context, mode: { effective: effective ?? STANDARD_INDUSTRY_CODE } };
  const isReadable = context !== null && userProfileSchema.safeParse(profile).success;
  return isReadable ? decodeIndustryEditionPreferences(profile) : undefined;
}

/** Returns the `mode` member of a patch, or undefined if it would be empty. Throws on an invalid code or list. */
export function encodeModePatch(preferred?: string, roles: Record<string, string[]> = {}) {
  const patch = {
    ...(preferred !== undefined && { preferred: identifierSchema.parse(preferred) }),
    ...(Object.keys(roles).length > 0 && {
      roles: z.record(identifierSchema, roleListSchema).parse(roles),
    }),
  };
  return Object.keys(patch).length > 0 ? patch : undefined;
}

/** Returns the body of a preference update. Throws if the change is invalid or empty. */
export function encodeProfilePatch(change: PreferenceChange) {
  const input = patchInputSchema.parse(change);
  const mode = encodeModePatch(input.preferredIndustryCode, input.identityTypeIdsByIndustry);
  const shown = input.ecommerceIntroShown;
  if (!mode && shown === undefined) throw new TypeError('A preference patch must not be empty');
  const intro = shown !== undefined && { [ECOMMERCE_INTRO_PREFERENCE_KEY]: { shown } };
  return { preferences: { ...(mode && { mode }), ...intro } };
}
