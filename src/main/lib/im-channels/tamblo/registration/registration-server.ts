import { getTambloRegistrationBaseUrl } from '#main/lib/config/endpoints/service-urls.ts';
import { readStandInOrigin } from '../api/endpoints.ts';

/** Returns the server at which robots are registered, unless the product has only a placeholder for it. */
export function findRegistrationServer(): string | undefined {
  const standIn = readStandInOrigin();
  if (standIn) return standIn;
  const baseUrl = getTambloRegistrationBaseUrl();
  // A deployment replaces these hosts, which resolve nowhere.
  return new URL(baseUrl).hostname.endsWith('.test') ? undefined : baseUrl;
}
