import { isDesktopGrowthTrackingParameter } from '#main/lib/observability/usage/growth-source.ts';

type Attribution = Readonly<Record<string, string | undefined>>;

const signInPath = '/users/sign-in';
/** An `attribution_id` stands for these, and for the desktop's growth tracking parameters. */
const replacedByAttributionId = ['origin_client_type', 'bd_vid', 'gclid', 'msclkid'];

/**
 * Returns the website's sign-in page that continues to `address`, with fresh attribution and none that is stale.
 * Throws if the address, or the callback in it, is invalid.
 */
export function buildDevizOvevLoginUrl(address: string, attribution: Attribution): string {
  const parameters = new URLSearchParams();
  for (const [name, value] of Object.entries(attribution)) if (value) parameters.set(name, value);
  const clean = (url: URL): URL => {
    clearDevizOvevLoginParams(url, parameters, parameters.size > 0);
    return url;
  };
  const url = clean(new URL(address));
  const isSignInPage = url.pathname === signInPath;
  const page = isSignInPage ? url : new URL(signInPath, url.origin);
  const callback = isSignInPage ? url.searchParams.get('oauth_callback') : url.href;
  for (const [name, value] of parameters) page.searchParams.set(name, value);
  if (callback !== null) page.searchParams.set('oauth_callback', clean(new URL(callback)).href);
  return page.href;
}

function clearDevizOvevLoginParams(
  { searchParams }: URL,
  parameters: URLSearchParams,
  hasParameters: boolean,
): void {
  searchParams.delete('biz_variant');
  if (!hasParameters) return;
  const isReplaced = (name: string): boolean =>
    replacedByAttributionId.includes(name) || isDesktopGrowthTrackingParameter(name);
  const isStale = (name: string): boolean =>
    name.startsWith('utm_') ||
    parameters.has(name) ||
    (parameters.has('attribution_id') && isReplaced(name));
  for (const name of [...searchParams.keys()].filter(isStale)) searchParams.delete(name);
}
