interface MarketRequest {
  kind: string;
  extensionType?: string;
  resourceType?: string;
  resourceId?: string;
}

/** Returns whether a market request may be repeated without its industry when the server does not know that. */
export function supportsUnknownIndustryFallback(
  { kind, extensionType, resourceType, resourceId = '' }: MarketRequest,
  isExpertKitId: (id: string) => boolean,
): boolean {
  if (kind === 'categories') return extensionType !== 'connector';
  if (kind !== 'list' && kind !== 'detail') return false;
  if (resourceType === 'expert_kit') return kind === 'list' || isExpertKitId(resourceId);
  return resourceType === 'skill';
}
