import { domains, nonProductionOrigins, serviceOrigins } from '../origins.ts';
import { isInternationalProduct } from '../product-identity.ts';
import type { BrowserSessionBinding } from '../static-records.ts';

const { test, staging } = nonProductionOrigins;

const DEFAULT_BROWSER_SESSION_BINDINGS: readonly BrowserSessionBinding[] = [
  { authOrigin: serviceOrigins.api, webOrigin: serviceOrigins.account, cookieDomain: domains.main },
  { authOrigin: test.gateway, webOrigin: test.web, cookieDomain: domains.testCookies },
  // The direct origins have no cookie domain, so their credentials never reach a neighbouring host.
  { authOrigin: test.web, webOrigin: test.web },
  { authOrigin: staging.web, webOrigin: staging.web },
];

/** Returns which sign-in is carried into which of the product's websites. */
export function resolveDefaultBrowserSessionBindings(
  product: string,
): readonly BrowserSessionBinding[] {
  return isInternationalProduct(product) ? [] : DEFAULT_BROWSER_SESSION_BINDINGS;
}
