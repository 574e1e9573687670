import { buildValues } from '../build-values.ts';
import { premiumOrigins } from './origins.ts';

export const IS_PREMIUM_IAM_PRE = buildValues.isPremiumIamPre;

export const PREMIUM_IAM_BASE_URLS = {
  pre: premiumOrigins.preRelease,
  prod: premiumOrigins.production,
} as const;

/** The premium edition's central back end that this build uses. */
export const PREMIUM_IAM_BASE_URL = PREMIUM_IAM_BASE_URLS[IS_PREMIUM_IAM_PRE ? 'pre' : 'prod'];
