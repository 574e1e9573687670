import type { FeatureFlag } from '#shared/feature-flags.ts';

/** Whether the deployment has a material library for the signed-in identity. */
export const materialLibraryFlag: FeatureFlag = { name: 'materialLibrary', defaultValue: false };

/** Whether the deployment has a canvas of its partner for the signed-in identity. */
export const partnerCanvasFlag: FeatureFlag = { name: 'partnerCanvas', defaultValue: false };

export type MemberSearchResult =
  | { status: 'ok'; members: { id: string; name: string }[]; total: number }
  | { status: 'unavailable' };
