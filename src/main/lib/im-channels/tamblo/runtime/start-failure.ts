import { t } from '#main/lib/desktop/language.ts';
import { errorCode } from '#shared/errors.ts';

const explanations = {
  TAMBLO_ADDRESS_REFUSED: 'channels.tamblo.error.address',
  TAMBLO_CREDENTIALS_REFUSED: 'channels.tamblo.error.credentials',
  TAMBLO_ENDPOINTS_INCOMPLETE: 'channels.tamblo.error.endpoints',
  TAMBLO_PRE_ENDPOINTS_INCOMPLETE: 'channels.tamblo.error.endpoints',
  CORP_TAMBLO_BRAND_NOT_RESOLVED: 'channels.tamblo.error.brand',
  CORP_TAMBLO_ROBOT_NOT_IN_BRAND: 'channels.tamblo.error.otherOrganization',
} as const;

/** Tells the user why a channel does not run, and whether only they can change that. */
export function explainFailure(error: unknown): { reason: string; needsUser: boolean } {
  const code = errorCode(error) ?? '';
  const isKnown = Object.hasOwn(explanations, code);
  const key = isKnown
    ? explanations[code as keyof typeof explanations]
    : 'channels.tamblo.error.connection';
  // Elsewhere, for example in the office, the computer has another address.
  return { reason: t(key), needsUser: isKnown && code !== 'TAMBLO_ADDRESS_REFUSED' };
}
