import * as z from 'zod/mini';

/** The edition for ordinary office work. Every identity may use it. */
export const STANDARD_INDUSTRY_CODE = 'standard';

export const USER_PROFILE_PATH = '/user/profile';
export const USER_PROFILE_ADAPTER_PATH = '/api/v1/adapter/user/profile';
export const INDUSTRY_EDITION_CONFIGS_PATH = '/api/client/v1/industry-editions/configs';
export const ORGANIZATION_INDUSTRY_SETTINGS_PATH = '/api/client/biz/v1/industry-settings';

export const ENTERPRISE_INDUSTRY_ACCESS_MODULE_KEY = 'industry-access';

export const identifierSchema = z.string().check(z.regex(/^[^\s/\p{C}]+$/u));

const textsSchema = z.object({ default: z.string(), zhHans: z.string(), zhHant: z.string() });

const identityTypeSchema = z.object({
  identityTypeId: identifierSchema,
  isDefault: z._default(z.boolean(), false),
  name: z.optional(textsSchema),
});

export const industryEditionSchema = z.object({
  industryCode: z.string(),
  name: textsSchema,
  description: z.catch(z.optional(textsSchema), undefined),
  iconUrl: z.optional(z.object({ dark: z.string(), light: z.string() })),
  /** The roles that a user can hold in the edition. */
  identities: z.catch(z.optional(z.array(identityTypeSchema)), undefined),
});

export const industryEditionConfigSchema = z.object({
  industryCode: z.string(),
  /** The question above the composer of a new task. */
  prompt: z.optional(z.string()),
  placeholder: z.optional(z.string()),
});

/** An organisation's switches, such as `ecommerce_enabled`. Only `false` denies an edition. */
export const accessSwitchesSchema = z.record(z.string(), z.unknown());

export const editionChoiceSchema = z.object({
  industryCode: identifierSchema,
  identityTypeId: z.optional(identifierSchema),
});

export type IndustryEdition = z.infer<typeof industryEditionSchema>;
export type IdentityType = z.infer<typeof identityTypeSchema>;
export type IndustryEditionConfig = z.infer<typeof industryEditionConfigSchema>;
export type AccessSwitches = z.infer<typeof accessSwitchesSchema>;
export type EditionChoice = z.infer<typeof editionChoiceSchema>;

export function isEdition(value: unknown): boolean {
  return industryEditionSchema.safeParse(value).success;
}

/** Returns whether this client implements the edition. `isKnown` says that the caller has a local definition. */
export function isBuiltInIndustryEdition(code: string, isKnown = false): boolean {
  return isKnown || code === STANDARD_INDUSTRY_CODE || code === 'ecommerce';
}

export function isSwitchedOff(switches: AccessSwitches, code: string): boolean {
  return switches[`${code}_enabled`] === false;
}
