/** A group of companies that runs a Tamblo robot of its own. */
export interface TambloBrand {
  brandId: string;
  /** The companies of the brand, by their ids on Tamblo. */
  corpIds: readonly string[];
}

/** The brands by the ids of their organisations. Their members use "corp-tamblo" instead of "tamblo". */
const brands: Readonly<Record<string, TambloBrand>> = {
  'org-harbour': { brandId: 'harbour', corpIds: ['corp-harbour', 'corp-harbour-logistics'] },
};

export function resolveTambloBrand(
  organizationId: string | null | undefined,
): TambloBrand | undefined {
  return organizationId && Object.hasOwn(brands, organizationId)
    ? brands[organizationId]
    : undefined;
}
