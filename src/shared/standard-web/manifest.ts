import type { StandardWebUi } from './ui-configuration.ts';

/** Describes a business web page that opens inside the application. */
export interface StandardWebManifest {
  appId: string;
  allowedOrigins: readonly string[];
  urlPatterns: readonly string[];
  /** An "external" target opens outside the application. */
  open: { type: 'external' | 'guest' };
  /** Set if the page can move to another resource of the same app. */
  resourceNavigation?: { currentResourceGuard?: string };
  ui?: StandardWebUi;
}

/** An entry of the catalogue. */
export interface StandardWebRegistration {
  manifest: StandardWebManifest;
}

export const BUSINESS_VELKRA = 'business-velkra';
export const BUSINESS_FELTO = 'business-felto';
