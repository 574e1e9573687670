import * as z from 'zod';
import { MAX_LOGO_BYTES } from './records.ts';

const text = z.string().max(2000);
const list = z.array(z.string().min(1).max(200)).max(100);

const brandInfo = z.object({
  brandShops: list,
  brandNameCn: text,
  brandNameEn: text,
  brandConcept: text,
  /** The name of the logo's file. */
  logoAssetId: z.string().nullable(),
});

const profileSchema = z.object({
  brandInfo,
  competitorInfo: z.object({ shops: list, accounts: list }),
  /** Each "other" text adds to the list before it. */
  salesInfo: z.object({
    salesRegions: list,
    salesRegionOther: text,
    mainCategories: list,
    imageTypes: list,
    imageTypeOther: text,
    videoTypes: list,
    videoTypeOther: text,
    publishPlatforms: list,
    publishPlatformOther: text,
  }),
});
export type BrandProfile = z.infer<typeof profileSchema>;

/** What the user has told about their brand. */
export const brandProfileDocumentSchema = z.object({
  schemaVersion: z.literal(2),
  revision: z.int().min(0),
  profile: profileSchema,
});
export type BrandProfileDocument = z.infer<typeof brandProfileDocumentSchema>;

const logoSchema = z.object({
  base64: z.string().max(Math.ceil(MAX_LOGO_BYTES / 3) * 4 + 4),
  mimeType: z.string(),
});
export type LogoUpload = z.infer<typeof logoSchema>;

/** Saving is refused if the details have changed since the page read them. */
export const brandProfileUpdateSchema = z.object({
  profile: profileSchema.extend({ brandInfo: brandInfo.omit({ logoAssetId: true }) }),
  /** Null removes the logo. Without a value it stays. */
  logo: logoSchema.nullable().optional(),
  expectedRevision: z.int().min(0),
});
export type BrandProfileUpdate = z.infer<typeof brandProfileUpdateSchema>;

export interface BrandProfileView extends BrandProfileDocument {
  /** The logo as a data address. */
  logoUrl: string | null;
}

export function createEmptyDocument(): BrandProfileDocument {
  return {
    schemaVersion: 2,
    revision: 0,
    profile: {
      brandInfo: {
        brandShops: [],
        brandNameCn: '',
        brandNameEn: '',
        brandConcept: '',
        logoAssetId: null,
      },
      competitorInfo: { shops: [], accounts: [] },
      salesInfo: {
        salesRegions: [],
        salesRegionOther: '',
        mainCategories: [],
        imageTypes: [],
        imageTypeOther: '',
        videoTypes: [],
        videoTypeOther: '',
        publishPlatforms: [],
        publishPlatformOther: '',
      },
    },
  };
}
